import { vi } from 'vitest';

const STEP_MS = 5;

/**
 * Lets `factor` times as much time pass for the running test: time-outs, pauses and both clocks, while real connections keep
 * their pace. It passes in small steps, between which they all have their turn: where a busy machine held up the test, no time
 * has passed. Undone by `vi.unstubAllGlobals`.
 */
export function quickenTime(factor: number): void {
  const { setTimeout, setInterval, clearInterval, Date: RealDate } = globalThis;
  const start = RealDate.now();
  const monotonicStart = performance.now();
  let now = start;

  /** Tells at each step whether the delay is over; then it begins anew. */
  const countSteps = (delay: number) => {
    let left = delay / factor;
    let end = now + delay;
    return () => {
      left -= STEP_MS;
      if (left > 0) return false;
      now = Math.max(now, end);
      left = delay / factor;
      end = now + delay;
      return true;
    };
  };
  const stepOf = (delay: number) => Math.min(STEP_MS, delay / factor);

  vi.stubGlobal('setTimeout', (work: (...values: unknown[]) => void, delay = 0, ...values: unknown[]) => {
    const isOver = countSteps(delay);
    const timer = setTimeout(() => void (isOver() ? work(...values) : timer.refresh()), stepOf(delay));
    return timer;
  });
  vi.stubGlobal('setInterval', (work: (...values: unknown[]) => void, delay = 0, ...values: unknown[]) => {
    const isOver = countSteps(delay);
    return setInterval(() => void (isOver() && work(...values)), stepOf(delay));
  });
  class QuickDate extends RealDate {
    static override now = () => Math.round(now);
  }
  vi.stubGlobal('Date', QuickDate);
  vi.stubGlobal('performance', Object.create(performance, { now: { value: () => monotonicStart + now - start } }));
  const clock = setInterval(() => {
    if (globalThis.Date === QuickDate) now += STEP_MS * factor;
    else clearInterval(clock);
  }, STEP_MS).unref();
}
