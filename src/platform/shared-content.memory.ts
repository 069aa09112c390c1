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
  async take(keep) {
    const [first] = waiting;
    if (!first) return false;
    await keep(first);
    waiting.shift();
    return true;
  },
  watch: listener => listeners.add(listener),
};
