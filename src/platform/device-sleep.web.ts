import { steadyTimers } from './steady-timers';

/** A page that was only busy is late by less. */
const SLEEP_MS = 120_000;

export function everyAwake(periodMs: number, run: (asleepSince?: number) => void): () => void {
  let awakeAt = Date.now();
  return steadyTimers.every(periodMs, () => {
    const before = awakeAt;
    awakeAt = Date.now();
    run(awakeAt - before > SLEEP_MS ? before : undefined);
  });
}
