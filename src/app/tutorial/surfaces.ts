import { useSyncExternalStore } from 'react';
import { createListeners } from '@/basics/listeners';
import type { TutorialContext } from '@/model/tutorial/tutorial-tips.words';

/** A window over the app that shows hints of one context alone; in "none" there are none. */
export type Surface = {
  readonly context: TutorialContext | 'none';
  /** How many windows hide the chat while nothing hides the surface. */
  covers: number;
};

const surfaces = new Set<Surface>();
const listeners = createListeners();

/** Gives back the function that takes it away again. */
export function openSurface(surface: Surface): () => void {
  surfaces.add(surface);
  listeners.notify();
  return () => {
    surfaces.delete(surface);
    listeners.notify();
  };
}

const topSurface = () => [...surfaces].at(-1);

/** The one that lies above all others. */
export function useTopSurface(): Surface | undefined {
  return useSyncExternalStore(listeners.add, topSurface);
}
