import { afterEach, expect, test, vi } from 'vitest';
import { isScreenStill, screenPasses, whenStill } from './still-screen';

afterEach(() => void vi.useRealTimers());

test('what waits for a still screen comes one by one, and not once it was called off', async () => {
  vi.useFakeTimers();
  const drawn: string[] = [];
  screenPasses();
  expect(isScreenStill()).toBe(false);
  whenStill(() => drawn.push('first'));
  whenStill(() => drawn.push('gone'))();
  whenStill(() => drawn.push('last'));
  await vi.advanceTimersByTimeAsync(200);
  // It moves on.
  screenPasses();
  await vi.advanceTimersByTimeAsync(200);
  expect(drawn).toEqual([]);
  await vi.advanceTimersByTimeAsync(100);
  expect(drawn).toEqual(['first']);
  await vi.runAllTimersAsync();
  expect(drawn).toEqual(['first', 'last']);
  whenStill(() => drawn.push('next'));
  await vi.runAllTimersAsync();
  expect(drawn).toEqual(['first', 'last', 'next']);
});

test('a device that draws so slowly that one timer has its turn between two frames is not at rest', async () => {
  vi.useFakeTimers();
  const draw = vi.fn();
  for (let frame = 0; frame < 10; frame++) {
    screenPasses();
    whenStill(draw);
    await vi.advanceTimersToNextTimerAsync();
  }
  expect(draw).not.toHaveBeenCalled();
  await vi.runAllTimersAsync();
  expect(draw).toHaveBeenCalled();
});
