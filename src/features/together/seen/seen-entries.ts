import { createListeners } from '@/basics/listeners';
import { leaseProfile } from '@/core/crypto/profile/profile-lease';
import { keyValueStore } from '@/platform/key-value-store';

const MOST_AT_ONCE = 200;
const SEEN = '1';

const listeners = createListeners();
/** By their stored keys, whether the user has seen them, as far as it was asked. */
const known = new Map<string, boolean>();
const asked = new Set<string>();

/**
 * What the user has seen of an activity, entry by entry, as this device remembers it. `owner` is the own key. `scope` names
 * the activity and its chat. Entries go by `messageKey`.
 */
export const seenEntries = {
  /** Calls `listener` when more is known. Gives back the function that ends it. */
  watch: listeners.add,

  /** Whether an entry is known to be new to the user. */
  isNew: (owner: string, scope: string, entry: string): boolean => known.get(storageKey(owner, scope, entry)) === false,

  /** Whether an entry is known to be marked. */
  isMarked: (owner: string, scope: string, entry: string): boolean => !!known.get(storageKey(owner, scope, entry)),

  /** Finds out about these entries. What can't be read stays unknown, and is read with the next call. */
  async load(owner: string, scope: string, entries: readonly string[]): Promise<void> {
    const keys = entries
      .map(entry => storageKey(owner, scope, entry))
      .filter(key => !known.has(key) && !asked.has(key));
    await work(owner, keys, async batch => {
      const found = await keyValueStore.multiGet(batch);
      return found.map(([key, text]) => [key, text === SEEN]);
    }).catch(() => {});
  },

  /** Stores that the user has seen these entries. */
  async mark(owner: string, scope: string, entries: readonly string[]): Promise<void> {
    const keys = entries.map(entry => storageKey(owner, scope, entry)).filter(key => !known.get(key));
    await work(owner, keys, async batch => {
      await keyValueStore.multiSet(batch.map(key => [key, SEEN]));
      return batch.map(key => [key, true]);
    });
  },
};

function storageKey(owner: string, scope: string, entry: string): string {
  return `roda.photo-point-seen.v1:${owner}:${encodeURIComponent(scope)}:${entry}`;
}

async function work(
  owner: string,
  keys: readonly string[],
  step: (batch: string[]) => Promise<[key: string, isSeen: boolean][]>,
): Promise<void> {
  if (!keys.length) return;
  const profile = leaseProfile();
  for (const key of keys) asked.add(key);
  try {
    if ((await profile.identity()).publicKey !== owner) return;
    for (let at = 0; at < keys.length; at += MOST_AT_ONCE) {
      const found = await profile.wait(step(keys.slice(at, at + MOST_AT_ONCE)));
      // A mark may have overtaken the reading.
      for (const [key, isSeen] of found) known.set(key, isSeen || !!known.get(key));
      listeners.notify();
    }
  } finally {
    for (const key of keys) asked.delete(key);
  }
}
