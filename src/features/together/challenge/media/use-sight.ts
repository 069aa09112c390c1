/*
 * Measures the view behind the returned ref on mounting and then every 400 ms, and keeps the
 * outcome as a boolean. The caller has to attach the ref to a view: without one a measurement is
 * skipped and the flag stays as it was, false at first.
 */
import { type RefObject, useEffect, useRef, useState } from 'react';
import type { View } from 'react-native';
import { placeOf } from '@/platform/view-place';
import { windowSize } from '@/platform/window-size';

const INTERVAL_MS = 400;
const LEAST_SHARE = 0.25;

/** Whether a view is on screen, or at least a quarter of it. */
export function useSight(): [frame: RefObject<View | null>, isSeen: boolean] {
  const frame = useRef<View>(null);
  const [isSeen, setSeen] = useState(false);
  useEffect(() => {
    let isThere = true;
    const look = async () => {
      if (!frame.current) return;
      const { x, y, width, height } = await placeOf(frame.current);
      const window = windowSize();
      const across = Math.min(x + width, window.width) - Math.max(x, 0);
      const down = Math.min(y + height, window.height) - Math.max(y, 0);
      const isVisible = across > 0 && down > 0 && across * down >= LEAST_SHARE * width * height;
      // A measurement may finish after unmounting, and is then dropped.
      if (isThere) setSeen(isVisible);
    };
    void look();
    const timer = setInterval(look, INTERVAL_MS);
    return () => {
      isThere = false;
      clearInterval(timer);
    };
  }, []);
  return [frame, isSeen];
}
