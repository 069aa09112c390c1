import { createListeners } from '@/basics/listeners';
import type { IncomingShares, SharedContent } from './shared-content';

const listeners = createListeners();
const waiting: SharedContent[] = [];

/** A test's phone: `share` is another app that shares into this one. */
export const incomingShares: IncomingShares & { share(content: SharedContent): void } = {
  share(content) {
    waiting.push(content);
    listeners.notify();
  },
  take: async () => waiting.shift() ?? null,
  watch: listener => listeners.add(listener),
};
