import { type RefObject, useLayoutEffect, useMemo, useRef, useState } from 'react';
import type { View } from 'react-native';
import { keyboard } from '@/platform/keyboard';
import { watchWindowSize } from '@/platform/window-size';
import { createLatestFrame } from './latest-frame';

/** How high a container may be to end above the keyboard; both edges are positions on the screen. */
export function androidComposerMaxHeight(viewportTop: number, keyboardTop: number | null): number | undefined {
  if (keyboardTop === null || !Number.isFinite(viewportTop) || !Number.isFinite(keyboardTop)) return undefined;
  return keyboardTop < 0 ? undefined : Math.max(0, keyboardTop - viewportTop);
}

/**
 * Keeps a container above the on-screen keyboard: it takes `ref`, `onLayout` and `style`. Whoever shows it later than it
 * is drawn, as a window does, calls `reveal` then.
 */
export function useComposerViewport() {
  const ref = useRef<View>(null);
  const [maxHeight, setMaxHeight] = useState<number>();
  const [viewport] = useState(() => createViewport(ref, setMaxHeight));
  useLayoutEffect(() => viewport.mount(), [viewport]);
  const style = useMemo(() => (maxHeight === undefined ? undefined : { maxHeight }), [maxHeight]);
  return { ref, onLayout: viewport.reveal, reveal: viewport.reveal, style };
}

type Limit = number | undefined;

function createViewport(ref: RefObject<View | null>, setLimit: (next: (known: Limit) => Limit) => void) {
  const frame = createLatestFrame();
  let isMounted = false;
  let keyboardTop: number | null = null;

  const reveal = () => {
    if (!isMounted) return;
    frame.request(isCurrent => {
      if (keyboardTop === null) return;
      ref.current?.measure((_x, _y, _width, height, _pageX, top) => {
        if (!isCurrent() || height <= 0) return;
        const next = androidComposerMaxHeight(top, keyboardTop);
        setLimit(known => (isSame(known, next) ? known : next));
      });
    });
  };
  const follow = (top: number | null) => {
    keyboardTop = top;
    if (top !== null) return reveal();
    frame.cancel();
    setLimit(() => undefined);
  };
  return {
    reveal,
    mount() {
      isMounted = true;
      const endings = [keyboard.watch(follow), watchWindowSize(reveal)];
      if (keyboard.top !== null) follow(keyboard.top);
      return () => {
        isMounted = false;
        frame.cancel();
        for (const end of endings) end();
      };
    },
  };
}

/** Parts of a pixel are no reason to draw again. */
function isSame(known: Limit, next: Limit): boolean {
  return known !== undefined && next !== undefined && Math.abs(next - known) < 0.5;
}
