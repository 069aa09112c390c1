/*
 * Drives the countdown hook on a fake clock: a wait of sixty seconds runs down to 0, and a second
 * one, with the clock set back an hour, ends at its next tick instead of growing longer.
 */
import { act, renderHook } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { useResendCountdown } from './use-resend-countdown';

test('the wait for another letter ends in time, and at once when the clock is turned back', () => {
  vi.useFakeTimers();
  const { result, unmount } = renderHook(useResendCountdown);
  const pass = (seconds: number) => act(() => void vi.advanceTimersByTime(seconds * 1000));
  const wait = () => act(() => result.current[1](60));
  wait();
  pass(59);
  expect(result.current[0]).toBe(1);
  pass(1);
  expect(result.current[0]).toBe(0);
  wait();
  expect(result.current[0]).toBe(60);
  vi.setSystemTime(Date.now() - 3_600_000);
  pass(1);
  expect(result.current[0]).toBe(0);
  unmount();
  vi.useRealTimers();
});
