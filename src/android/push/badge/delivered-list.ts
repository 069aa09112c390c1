import { createListeners } from '@/basics/listeners';
import type { Identity } from '@/core/crypto/identity';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { random } from '@/core/crypto/profile/native-profile';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';

const keyOf = ({ publicKey }: Identity) => `roda.badge-deliveries.v1:${publicKey}`;

const listeners = createListeners();

/** A list that can't be read counts as empty: every message is recorded before it is acknowledged, and none may wait for it. */
function read(stored: string | null, identity: Identity): string[] {
  try {
    const ids = stored === null ? [] : decryptLocal(stored, identity);
    return Array.isArray(ids) ? ids.filter(id => typeof id === 'string') : [];
  } catch {
    return [];
  }
}

/** Remembers that this device has dealt with these messages, until the server knows. The list is sealed anew once for all. */
export async function recordBadgeDelivery(identity: Identity, ...eventIds: readonly string[]): Promise<void> {
  await socialLetterStorage.change(keyOf(identity), stored => {
    const ids = read(stored, identity);
    const added = eventIds.filter(id => !ids.includes(id));
    return added.length ? encryptLocal([...ids, ...added], identity, random) : stored;
  });
  listeners.notify();
}

export async function badgeDeliveries(identity: Identity): Promise<string[]> {
  return read(await socialLetterStorage.get(keyOf(identity)), identity);
}

/** The server knows of these. */
export function settleBadgeDeliveries(identity: Identity, eventIds: readonly string[]): Promise<void> {
  const settled = new Set(eventIds);
  return socialLetterStorage.change(keyOf(identity), stored => {
    if (stored === null) return null;
    const left = read(stored, identity).filter(id => !settled.has(id));
    return left.length > 0 ? encryptLocal(left, identity, random) : null;
  });
}

/** Calls `listener` after every record, also of a message that was listed already. */
export const watchBadgeDeliveries = listeners.add;
