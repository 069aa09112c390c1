/*
 * Runs the hook on fake timers against an offer of ten minutes, once ended by a failure and once
 * by its expiry.
 */
import { act, renderHook } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { useMapOffer } from './use-map-offer';

vi.mock('@/screens/shell/messenger-context', () => ({ useHub: () => server }));
/**
 * One object for all renders, as the hook's effect would start over with a new one.
 */
const server = {};

test('a map that has failed stays away, and one whose offer is over goes', async () => {
  vi.useFakeTimers();
  const expiresAt = Date.now() + 600_000;
  const ask = async () => ({ v: 1, expiresAt }) as const;
  const show = async () => {
    const { result, unmount } = renderHook(() => useMapOffer(ask, true));
    await act(async () => {});
    expect(result.current[0]).toEqual({ v: 1, expiresAt });
    return { result, unmount, wait: (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms)) };
  };
  const failed = await show();
  act(failed.result.current[1]);
  await failed.wait(120_000);
  expect(failed.result.current[0]).toBeUndefined();
  failed.unmount();

  // The clock already stands at 120 s. After 470 s more it is 590 s, short of the 600 s limit;
  // another 20 s pass it.
  const { result, wait, unmount } = await show();
  await wait(470_000);
  expect(result.current[0]).toBeDefined();
  await wait(20_000);
  expect(result.current[0]).toBeUndefined();
  unmount();
  vi.useRealTimers();
});
