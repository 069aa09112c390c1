import { createListeners } from '@/basics/listeners';
import { hasSameMembers } from '@/basics/same-members';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { watchAccountChanges } from './account-listeners';

/** A stored record of the open profile as screens show it: read once for all of them, and anew after every change. */
export type LiveRecord<Value> = {
  snapshot(): Reading<Value>;
  /** Follows the record while anybody watches. */
  watch(listener: () => void): () => void;
  /** Resolves when those who watch are told of everything that was stored before the call. Never fails. */
  refresh(): Promise<void>;
};

export type Reading<Value> = {
  /** Undefined until the record was read; what could not be read again stays. */
  readonly value: Value | undefined;
  readonly isUnreadable: boolean;
};

const unread = { value: undefined, isUnreadable: false };

/** `read` may give back a part of what is `known`, or all of it: who shows that is not drawn again. */
export function createLiveRecord<Value>(read: (known: Value | undefined) => Promise<Value>): LiveRecord<Value> {
  const listeners = createListeners();
  let reading: Reading<Value> = unread;
  let endWatches = () => {};
  /** Replaced when what was read no longer counts: another profile, or nobody who watches. */
  let period = {};
  let running = Promise.resolve();
  let next: Promise<void> | undefined;

  function show(news: Reading<Value>): void {
    if (hasSameMembers(reading, news)) return;
    reading = news;
    listeners.notify();
  }

  async function readNow(): Promise<void> {
    next = undefined;
    const own = period;
    const news = await read(reading.value).then(
      value => ({ value, isUnreadable: false }),
      () => ({ value: reading.value, isUnreadable: true }),
    );
    if (own === period) show(news);
  }

  function refresh(): Promise<void> {
    if (listeners.size === 0) return Promise.resolve();
    if (!next) {
      next = running.then(readNow);
      running = next;
    }
    return next;
  }

  function forget(): void {
    period = {};
    show(unread);
  }

  function follow(): void {
    const ends = [
      watchAccountChanges(() => void refresh()),
      nativeProfile.watch(() => {
        forget();
        void refresh();
      }),
    ];
    endWatches = () => {
      for (const end of ends) end();
    };
    void refresh();
  }

  return {
    snapshot: () => reading,
    watch(listener) {
      const remove = listeners.add(listener);
      if (listeners.size === 1) follow();
      return () => {
        remove();
        if (listeners.size > 0) return;
        endWatches();
        forget();
      };
    },
    refresh,
  };
}
