import { plainTimers } from './plain-timers';

/**
 * Timers for what must go on while nobody looks at the app: keeping the connection, fetching, ringing. Each gives back
 * the function that ends it. On a phone they stand still out of sight, unless a task runs.
 */
export type SteadyTimers = {
  after(delayMs: number, run: () => void): () => void;
  every(periodMs: number, run: () => void): () => void;
};

export const steadyTimers: SteadyTimers = plainTimers;
