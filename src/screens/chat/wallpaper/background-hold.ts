import { useEffect, useState } from 'react';
import type { GestureResponderEvent, PointerEvent, ViewProps } from 'react-native';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { mediaViewerVisible } from '@/ui/kit/windows/chat-cover';

const HELD_MS = 600;
/** A finger that goes further scrolls. */
const STILL = 12;
const ONE_TOUCH_MS = 50;

type Point = { pageX: number; pageY: number };

/** Finds out that one finger, or the mouse, is held still on a background. */
export function useBackgroundHold(onHeld: () => void): { cancel: () => void; handlers: ViewProps } {
  const tell = useSteadyHandler(onHeld);
  const [hold] = useState(() => {
    let start: Point = { pageX: 0, pageY: 0 };
    let timer: ReturnType<typeof setTimeout> | undefined;
    let cancelledAt = Number.NEGATIVE_INFINITY;
    const end = () => clearTimeout(timer);
    const cancel = () => {
      cancelledAt = performance.now();
      end();
    };
    const begin = ({ pageX, pageY }: Point) => {
      end();
      // A phone tells what was touched of the touch before it tells the background.
      if (performance.now() - cancelledAt < ONE_TOUCH_MS) return;
      // It is also told of the touches in a window that something on it has opened.
      if (mediaViewerVisible()) return;
      start = { pageX, pageY };
      timer = setTimeout(tell, HELD_MS);
    };
    const move = ({ pageX, pageY }: Point) => {
      if (Math.hypot(pageX - start.pageX, pageY - start.pageY) > STILL) end();
    };
    const byMouse = (act: (at: Point) => void) => (event: PointerEvent) => {
      if (event.nativeEvent.pointerType === 'mouse') act(event.nativeEvent);
    };
    const byFinger =
      (act: (at: Point) => void) =>
      ({ nativeEvent: { touches } }: GestureResponderEvent) => {
        // In a browser only the finger itself says where it is.
        const [finger, another] = touches;
        if (finger && !another) act(finger);
        else cancel();
      };
    const handlers: ViewProps = {
      onTouchStart: byFinger(begin),
      onTouchMove: byFinger(move),
      onTouchEnd: end,
      onTouchCancel: end,
      onPointerDown: byMouse(at => 'button' in at && at.button === 0 && begin(at)),
      onPointerMove: byMouse(move),
      onPointerUp: byMouse(end),
      onPointerLeave: byMouse(end),
    };
    return { cancel, end, handlers };
  });
  useEffect(() => hold.end, [hold]);
  return hold;
}
