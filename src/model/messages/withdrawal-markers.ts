import { isHex } from '@/basics/record-checks';
import type { Identity } from '@/core/crypto/identity';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { randomBytes } from '@/platform/random';

// A marker holds its own key, sealed: only this profile can have written it.

function markerKey(identity: Identity, peer: string, id: string): string {
  if (!isHex(peer, 64) || peer === identity.publicKey || !isHex(id, 32)) throw new Error('Неверный адрес сообщения.');
  return `roda.personal-withdrawal.v1:${identity.publicKey}:${peer}:${id}`;
}

/** Tells the rest of the app that this message is being withdrawn. */
export async function markPendingPersonalWithdrawal(identity: Identity, peer: string, id: string): Promise<void> {
  const key = markerKey(identity, peer, id);
  await socialLetterStorage.changeRevocation(key, current =>
    current !== null && decryptLocal(current, identity) === key ? current : encryptLocal(key, identity, randomBytes),
  );
}

export async function hasPendingPersonalWithdrawal(identity: Identity, peer: string, id: string): Promise<boolean> {
  const key = markerKey(identity, peer, id);
  const marker = await socialLetterStorage.get(key);
  return marker !== null && decryptLocal(marker, identity) === key;
}
