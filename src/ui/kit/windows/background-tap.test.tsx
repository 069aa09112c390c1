/*
 * Sends made-up touches to a view that carries the background handlers and counts how often the
 * dismissal registered under it is called. The gestures differ in slip, fingers and whether
 * anything is open; a last one begins on a button inside.
 */
import { cleanup, fireEvent, render } from '@testing-library/react';
import { Pressable, View } from 'react-native';
import { afterEach, expect, test, vi } from 'vitest';
import { useBackgroundDismiss, useNativeBackgroundTap } from './background-tap';

const dismiss = vi.fn();
const press = vi.fn();

function Screen({ isOpen }: { isOpen: boolean }) {
  useBackgroundDismiss(isOpen, () => dismiss());
  return (
    <View testID="app" {...useNativeBackgroundTap()}>
      <Pressable testID="button" onPress={press} />
    </View>
  );
}

afterEach(() => {
  cleanup();
  vi.clearAllMocks();
});

type Point = { clientX: number; clientY: number };

/**
 * Fingers land one by one, so each start lists those already down. The move is skipped only when
 * `to` is the very same object as `from`: a still touch has to be given `start` itself.
 */
function touch(target: HTMLElement, from: Point, to: Point, fingers = 1): void {
  const touches = (at: Point) =>
    Array.from({ length: fingers }, (_, identifier) => ({
      identifier,
      target,
      ...at,
      pageX: at.clientX,
      pageY: at.clientY,
    }));
  for (const [place, finger] of touches(from).entries()) {
    fireEvent.touchStart(target, { touches: touches(from).slice(0, place + 1), changedTouches: [finger] });
  }
  if (to !== from) fireEvent.touchMove(target, { touches: touches(to), changedTouches: touches(to) });
  fireEvent.touchEnd(target, { touches: [], changedTouches: touches(to) });
}

const start = { clientX: 50, clientY: 50 };

// The tap slips hypot(4, 4), about 5.7, which stays within the 8 allowed; the drag slips 9 and is
// cancelled. With nothing open there is no listener, so the view doesn't even take the touch.
test.each([
  ['a tap', { clientX: 54, clientY: 54 }, 1, true, 1],
  ['a drag', { clientX: 59, clientY: 50 }, 1, true, 0],
  ['two fingers', start, 2, true, 0],
  ['a tap while nothing is open', start, 1, false, 0],
])('%s on an empty part', (_, to, fingers, isOpen, times) => {
  const { getByTestId } = render(<Screen isOpen={isOpen} />);
  touch(getByTestId('app'), start, to, fingers);
  expect(dismiss).toHaveBeenCalledTimes(times);
});

test('a control keeps its own touches', () => {
  const { getByTestId } = render(<Screen isOpen />);
  touch(getByTestId('button'), start, start);
  expect(dismiss).not.toHaveBeenCalled();
});
