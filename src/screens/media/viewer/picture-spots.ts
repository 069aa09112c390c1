import { type RefObject, useEffect } from 'react';
import type { View } from 'react-native';
import { placeOf } from '@/platform/view-place';

/** A part of the window. */
export type Box = { x: number; y: number; width: number; height: number };

/** Where a picture stands now, if it still does. */
export type PictureSpot = () => Promise<Box | undefined>;

const views = new Map<string, RefObject<View | null>>();

/** Lets a viewer know where the photo or video of a message is drawn. `key`: see `galleryMessageKey`. */
export function usePictureSpot(key: string, view: RefObject<View | null>): void {
  useEffect(() => {
    views.set(key, view);
    return () => {
      if (views.get(key) === view) views.delete(key);
    };
  }, [key, view]);
}

export const spotOfPicture =
  (key: string): PictureSpot =>
  async () => {
    const view = views.get(key)?.current;
    return view ? placeOf(view) : undefined;
  };
