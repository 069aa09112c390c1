import { renderHook } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { isScreenStill } from '@/basics/still-screen';
import { useUserScroll } from './user-scroll';

afterEach(() => void vi.useRealTimers());

test('a list that flies on while the device is busy has not come to rest', () => {
  vi.useFakeTimers();
  const reports: boolean[] = [];
  const { result } = renderHook(() => useUserScroll(isScrolling => reports.push(isScrolling)));
  const { begin, moved } = result.current;
  moved(0);
  begin();
  // Timers that are due come before what the next frame tells of the list.
  vi.advanceTimersByTime(150);
  moved(1000);
  expect([reports, isScreenStill()]).toEqual([[true], false]);
  vi.advanceTimersByTime(400);
  expect([reports, isScreenStill()]).toEqual([[true, false], true]);
});
