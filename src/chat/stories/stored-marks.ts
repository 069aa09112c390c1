import { sharedTime } from '@/basics/shared-time';
import type { Identity } from '@/core/crypto/identity';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { keyValueStore } from '@/platform/key-value-store';
import { randomBytes } from '@/platform/random';

/** A status that this profile has looked at. */
export type StoryView = { peer: string; id: string; expires: number };

/** An own status that was deleted. */
export type StoryRemoval = {
  id: string;
  expires: number;
  /** The server has it no more. */
  acked?: boolean;
};

type SealedList<Item> = {
  keyOf(identity: Identity): string;
  nameOf(item: Item): string;
  /** Whether an item is still needed. */
  isLive(item: Item): boolean;
};

export const storyViewKey = (peer: string, id: string) => `${peer}:${id}`;

const views: SealedList<StoryView> = {
  keyOf: ({ publicKey }) => `roda.story-views.v1:${publicKey}`,
  nameOf: ({ peer, id }) => storyViewKey(peer, id),
  isLive: ({ expires }) => expires > sharedTime(),
};

const removals: SealedList<StoryRemoval> = {
  keyOf: ({ publicKey }) => `roda.story-removals.v1:${publicKey}`,
  nameOf: ({ id }) => id,
  // By a clock that runs ahead it may have ended already, while others still look at it.
  isLive: ({ expires, acked }) => !acked || expires > sharedTime(),
};

export const readStoryViews = (identity: Identity) => read(views, identity);
export const readStoryRemovals = (identity: Identity) => read(removals, identity);

export function saveStoryView(identity: Identity, view: StoryView): Promise<void> {
  return change(views, identity, held => [...held, view]);
}

/** What the server has confirmed stays confirmed. */
export function saveStoryRemoval(identity: Identity, removal: StoryRemoval): Promise<void> {
  return change(removals, identity, held => {
    const isAcked = removal.acked || held.some(({ id, acked }) => id === removal.id && acked);
    return [...held, isAcked ? { ...removal, acked: true } : removal];
  });
}

/** What is needed no more goes from the disk with the first look. */
async function read<Item>(list: SealedList<Item>, identity: Identity): Promise<Item[]> {
  const stored = opened<Item>(await keyValueStore.getItem(list.keyOf(identity)), identity);
  const live = stored.filter(list.isLive);
  if (live.length < stored.length) await change(list, identity, held => held);
  return live;
}

/** Of items with the same name the last one stays. */
function change<Item>(
  { keyOf, nameOf, isLive }: SealedList<Item>,
  identity: Identity,
  edit: (held: Item[]) => Item[],
): Promise<void> {
  return socialLetterStorage.change(keyOf(identity), stored => {
    const byName = new Map(edit(opened<Item>(stored, identity)).map(item => [nameOf(item), item]));
    const live = [...byName.values()].filter(isLive);
    return live.length ? encryptLocal(live, identity, randomBytes) : null;
  });
}

const opened = <Item>(stored: string | null, identity: Identity) =>
  stored === null ? [] : (decryptLocal(stored, identity) as Item[]);
