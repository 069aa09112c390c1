/*
 * Checks that `useSpeedTest` drops whatever a stopped check still reports. The access client is
 * replaced by one whose measurements stay pending, so the test decides when a phase, a result or
 * an abort arrives. Indexes 0, 1 and 2 in `measurements` are the three checks in the order they
 * were started.
 */
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import type { ConnectionSpeed, SpeedPhase } from '@/net/api/operations/speed-measurement';
import { useSpeedTest } from './use-speed-test';

type Measurement = {
  signal: AbortSignal;
  progress: (phase: SpeedPhase) => void;
  finish: (speed: ConnectionSpeed) => void;
};

const measurements: Measurement[] = [];
const close = vi.fn();
vi.mock('@/net/api/access/access-client', () => ({
  loadAccess: async () => ({ url: 'https://rivu.test' }),
  accessClient: async () => ({
    close,
    connectionSpeed: (signal: AbortSignal, progress: Measurement['progress']) =>
      new Promise((finish, fail) => {
        measurements.push({ signal, progress, finish });
        // Without this rejection an aborted measurement would stay pending, and the hook's
        // `finally` would never close its client.
        signal.addEventListener('abort', () => fail(new Error('Aborted')));
      }),
  }),
}));
afterEach(cleanup);

test('a check that was given up shows nothing any more, also while the next one runs', async () => {
  const { result, unmount } = renderHook(useSpeedTest);
  const start = () => act(async () => void result.current.start());
  const shown = () => [result.current.phase, result.current.hasFailed, result.current.speed?.downloadMbps];
  await start();
  await act(async () => measurements[0]!.progress('download'));
  expect(shown()).toEqual(['download', undefined, undefined]);
  await act(async () => result.current.stop());
  expect(shown()).toEqual([undefined, undefined, undefined]);
  expect(measurements[0]!.signal.aborted).toBe(true);

  await start();
  // A late report of the first check while the second is in its upload phase. It must change
  // nothing, so 'upload' stays.
  await act(async () => measurements[0]!.progress('download'));
  expect(shown()).toEqual(['upload', undefined, undefined]);
  await act(async () => measurements[1]!.finish({ uploadMbps: 1, downloadMbps: 2 }));
  expect(shown()).toEqual([undefined, undefined, 2]);
  // One close for the aborted check and one for the finished one.
  expect(close).toHaveBeenCalledTimes(2);

  // Left running on purpose, to see that unmounting alone aborts it.
  await start();
  unmount();
  expect(measurements[2]!.signal.aborted).toBe(true);
});
