/*
 * Renders a bare view with the hold handlers and plays one-finger touches on it under fake timers,
 * to tell a resting finger from a scrolling one.
 */
import { act, fireEvent, render } from '@testing-library/react';
import { View } from 'react-native';
import { expect, test, vi } from 'vitest';
import { useBackgroundHold } from './background-hold';

const held = vi.fn();
const Background = () => <View testID="background" {...useBackgroundHold(held).handlers} />;

test('a finger that rests holds the background, and one that scrolls does not', () => {
  vi.useFakeTimers();
  const target = render(<Background />).getByTestId('background');
  const touch = (to: number) => {
    // As a browser tells it: the event itself has no place.
    const at = (pageY: number) => [{ identifier: 0, target, pageX: 60, pageY }];
    fireEvent.touchStart(target, { touches: at(500), changedTouches: at(500) });
    fireEvent.touchMove(target, { touches: at(to), changedTouches: at(to) });
    // Outlasts the 600 ms that a hold takes.
    act(() => void vi.advanceTimersByTime(1000));
    fireEvent.touchEnd(target, { touches: [], changedTouches: at(to) });
  };
  // From 500 to 540 is more than the 12 allowed, so the timer ends; 504 stays within it.
  touch(540);
  expect(held).not.toHaveBeenCalled();
  touch(504);
  expect(held).toHaveBeenCalledOnce();
  vi.useRealTimers();
});
