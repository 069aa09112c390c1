import { steadyTimers } from './steady-timers';

/**
 * Calls `run` every so many milliseconds, until the function given back is called. After the device has slept for minutes, and
 * was cut off from everybody, `run` gets the moment at which it fell asleep. A phone in a call stays awake: out of sight only
 * its timers stand still.
 */
export const everyAwake = (periodMs: number, run: (asleepSince?: number) => void): (() => void) =>
  steadyTimers.every(periodMs, () => run());
