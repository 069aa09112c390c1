import { copyShared } from './copy-shared';
import { dropArrival, firstArrival } from './service-worker/arrivals';
import { serviceWorker, watchArrivals } from './service-worker/registration';
import type { IncomingShares } from './shared-content';

export const incomingShares: IncomingShares = {
  async take(keep) {
    const first = await firstArrival('share');
    if (!first) return false;
    const { id, arrival } = first;
    const sources = arrival.files.map(file => ({
      source: URL.createObjectURL(file),
      name: file.name,
      mime: file.type || 'application/octet-stream',
    }));
    try {
      await keep({ id, texts: arrival.texts, files: await copyShared(sources) });
    } finally {
      for (const { source } of sources) URL.revokeObjectURL(source);
    }
    // Not before: the page that hears of a share is often the one that the browser leaves for it.
    await dropArrival(first);
    return true;
  },
  watch(listener) {
    // Only an installed app is among those that a system shares into, and only with its worker.
    void serviceWorker();
    return watchArrivals('share', listener);
  },
};
