import { useMemo, useState } from 'react';
import type { LayoutChangeEvent } from 'react-native';
import { within } from '@/basics/within';
import { useInsets, useWindowSize } from '@/platform/window-frame';
import { useComposerViewport } from '@/ui/kit/keyboard/composer-viewport';
import type { ActivityFrame } from './activity-frame';
import { activityLayout, activityNavigationGeometry } from './activity-layout';

/** The pages stand in a column no wider than this. */
const WIDEST = 620;

/**
 * Fits a frame into the screen, clear of its bars and the keyboard. The view around everything takes `room`; `left` and
 * `right` are what is free beside the column. `isCollapsed`: nothing is left of the head.
 */
export function useRoomLayout(frame: ActivityFrame, isCollapsed: boolean) {
  const { top, right, bottom, left } = useInsets();
  const window = useWindowSize();
  const { ref, reveal, style } = useComposerViewport();
  const [size, setSize] = useState({ width: 0, height: 0 });
  const width = size.width || window.width;
  const height = size.height || window.height;
  const column = within(width - left - right, 1, WIDEST);
  const fitted = useMemo(() => {
    const { w, h, body } = frame;
    const scale = column / w;
    const navigation = activityNavigationGeometry(frame, scale, top, isCollapsed);
    const shift = navigation.at(-1)!.target - body * scale;
    return { navigation, layout: activityLayout(column, w, h, body, shift, top, height, bottom) };
  }, [frame, column, height, top, bottom, isCollapsed]);
  const onLayout = ({ nativeEvent: { layout: next } }: LayoutChangeEvent) => {
    setSize(known => (known.width === next.width && known.height === next.height ? known : next));
    reveal();
  };
  return {
    ...fitted,
    room: { ref, onLayout, style },
    left: (width - column + left - right) / 2,
    right: (width - column + right - left) / 2,
  };
}
