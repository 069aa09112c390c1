/*
 * Tests the hook that reads from the server, with a clock and an app state that the tests move
 * themselves. One follows repeated reading through the background, a failure and unmounting; the
 * other decides by hand when each answer arrives.
 */
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { appState } from '@/platform/app-state.memory';
import { useAdminRead } from './periodic-read';

beforeEach(() => void vi.useFakeTimers());
// Unmounts while the clock is still the fake one, and puts the app back in front for the next
// test.
afterEach(() => {
  cleanup();
  vi.useRealTimers();
  appState.change('active');
});

const pass = (milliseconds: number) => act(() => vi.advanceTimersByTimeAsync(milliseconds));

test('the server is asked again and again, but not behind the user’s back', async () => {
  // Answers with the number of calls so far. The refused call counts as the second, so the next
  // answer is 3, and the data stays 1 in between.
  const load = vi.fn(async () => load.mock.calls.length);
  appState.change('background');
  const { result, unmount } = renderHook(() => useAdminRead(load, [], 15_000));
  await pass(15_000);
  expect(load).not.toHaveBeenCalled();
  appState.change('active');
  await pass(15_000);
  expect(result.current).toMatchObject({ data: 1, busy: false });
  load.mockRejectedValueOnce(new Error('Сервер недоступен.'));
  await pass(15_000);
  expect(result.current).toMatchObject({ data: 1, error: 'Сервер недоступен.' });
  await pass(15_000);
  expect(result.current).toMatchObject({ data: 3, error: '' });
  unmount();
  await pass(60_000);
  expect(load).toHaveBeenCalledTimes(3);
});

test('an answer about what was looked at before is dropped', async () => {
  const answers: ((text: string) => void)[] = [];
  const load = () => new Promise<string>(resolve => answers.push(resolve));
  const { result, rerender } = renderHook(({ hours }) => useAdminRead(load, [hours]), { initialProps: { hours: 1 } });
  await act(async () => answers[0]!('an hour'));
  rerender({ hours: 24 });
  expect(result.current.data).toBeUndefined();
  await act(async () => result.current.refresh());
  // The refresh has already begun a third read, so this answer to the second comes too late.
  await act(async () => answers[1]!('a day'));
  expect(result.current.data).toBeUndefined();
  await act(async () => answers[2]!('a day, anew'));
  expect(result.current.data).toBe('a day, anew');
});
