import { createListeners } from '@/basics/listeners';
import type { SingleTab } from './single-tab';

const LOCK = 'rivu-profile';

const listeners = createListeners<['free' | 'lost']>();
let held = false;
let waiting: AbortController | undefined;

/** Asks for the lock and keeps it until the page goes or another tab steals it. Resolves with whether it was given. */
function request(options: LockOptions): Promise<boolean> {
  return new Promise((resolve, reject) => {
    navigator.locks
      .request(LOCK, options, lock => {
        held = lock !== null;
        resolve(held);
        return lock ? new Promise<never>(() => {}) : undefined;
      })
      .catch((error: unknown) => {
        reject(error);
        if (!held) return;
        held = false;
        listeners.notify('lost');
      });
  });
}

export const singleTab: SingleTab = {
  async claim() {
    // Only pages from a safe origin have locks, and only they can keep secrets.
    if (held || !globalThis.navigator?.locks) return true;
    if (await request({ ifAvailable: true })) return true;
    if (!waiting) {
      waiting = new AbortController();
      request({ signal: waiting.signal }).then(
        () => {
          waiting = undefined;
          listeners.notify('free');
        },
        () => {},
      );
    }
    return false;
  },
  async takeOver() {
    if (held || !globalThis.navigator?.locks) return;
    waiting?.abort();
    waiting = undefined;
    await request({ steal: true });
  },
  watch: listener => listeners.add(listener),
};
