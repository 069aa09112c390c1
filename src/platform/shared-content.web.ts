import { copyShared } from './copy-shared';
import { takeArrival } from './service-worker/arrivals';
import { serviceWorker, watchArrivals } from './service-worker/registration';
import type { IncomingShares } from './shared-content';

export const incomingShares: IncomingShares = {
  async take() {
    const share = await takeArrival('share');
    if (!share) return null;
    const sources = share.files.map(file => ({
      source: URL.createObjectURL(file),
      name: file.name,
      mime: file.type || 'application/octet-stream',
    }));
    try {
      return { texts: share.texts, files: await copyShared(sources) };
    } finally {
      for (const { source } of sources) URL.revokeObjectURL(source);
    }
  },
  watch(listener) {
    // Only an installed app is among those that a system shares into, and only with its worker.
    void serviceWorker();
    return watchArrivals('share', listener);
  },
};
