import { plainTimers } from './plain-timers';

/**
 * Timers for what must go on while nobody looks at the app: keeping the connection, fetching, ringing. Each gives back
 * the function that ends it. On a phone they run as long as the system lets the process run.
 */
export type SteadyTimers = {
  after(delayMs: number, run: () => void): () => void;
  every(periodMs: number, run: () => void): () => void;
};

export const steadyTimers: SteadyTimers = plainTimers;
