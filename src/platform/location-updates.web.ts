import type { LocationUpdates } from './location-updates';

/** A browser delivers nothing to a page that isn't open. */
export const locationUpdates: LocationUpdates = { define() {}, stop: async () => {} };
