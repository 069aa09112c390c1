import { plainTimers } from './plain-timers';

/** They follow a test's own clock. */
export const steadyTimers = plainTimers;
