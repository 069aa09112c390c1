import type { PeriodicWork } from './periodic-work';

/** A browser starts nothing for a page that isn't open. */
export const periodicWork: PeriodicWork = { define() {}, start: async () => {}, stop: async () => {} };
