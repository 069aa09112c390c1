import { vi } from 'vitest';

/**
 * Lets `factor` times as much time pass for the running test: time-outs, pauses and `Date.now`, while real connections keep
 * their pace. Undone by `vi.unstubAllGlobals`.
 */
export function quickenTime(factor: number): void {
  const { setTimeout, setInterval, Date: RealDate } = globalThis;
  const start = RealDate.now();
  vi.stubGlobal('setTimeout', (work: () => void, delay = 0, ...values: []) =>
    setTimeout(work, delay / factor, ...values),
  );
  vi.stubGlobal('setInterval', (work: () => void, delay = 0, ...values: []) =>
    setInterval(work, delay / factor, ...values),
  );
  vi.stubGlobal(
    'Date',
    class extends RealDate {
      static override now = () => Math.round(start + (RealDate.now() - start) * factor);
    },
  );
}
