import { isExactRecord, isHex, isTextWithin } from '@/basics/record-checks';
import { digestFile, encodeUtf8 } from '@/core/crypto/codecs';
import { type Identity, sameKeys } from '@/core/crypto/identity';
import { decryptLocal } from '@/core/crypto/local-sealing';
import { getIdentity } from '@/core/crypto/profile/native-profile';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { requireSignedIn, watchSession } from '@/net/api/access/session';

/**
 * Whether something that waits to be sent in the ordinary way was taken into the recovery archive instead, and must not
 * leave. `cancelKey` names it: it is made of the key under which it waits, and so contains the owner's.
 */
export type LegacyCancellationReader = (owner: string, cancelKey: string) => Promise<boolean>;

export type CancellationSources = {
  identity(): Promise<Identity>;
  read(key: string): Promise<string | null>;
  /** Calls the listener whenever another profile may be open. */
  watch?(listener: () => void): unknown;
};

const LONGEST_KEY = 512;

export function createLegacyCancellationReader({
  identity,
  read,
  watch,
}: CancellationSources): LegacyCancellationReader {
  /** What is cancelled stays so: only that is remembered, for one profile at a time. */
  let known: { readonly profile: Identity; readonly cancelled: Set<string> } | undefined;
  watch?.(() => {
    known = undefined;
  });

  return async (owner, cancelKey) => {
    const profile = { ...(await identity()) };
    if (profile.publicKey !== owner || !isCancelKey(cancelKey, owner)) {
      throw new Error('Профиль или источник отмены изменился.');
    }
    if (!known || !sameKeys(known.profile, profile)) known = { profile, cancelled: new Set() };
    const { cancelled } = known;
    if (cancelled.has(cancelKey)) return true;

    const record = await read(await cancelRecordKey(owner, cancelKey));
    if (!sameKeys(await identity(), profile) || known?.cancelled !== cancelled) throw new Error('Профиль изменился.');
    if (record === null) return false;
    if (!isCancelRecord(decryptLocal(record, profile), owner, cancelKey)) {
      throw new Error('Повреждена запись отмены старой отправки.');
    }
    cancelled.add(cancelKey);
    return true;
  };
}

/** Whether something of the owner can wait there to be sent. */
export function isCancelKey(cancelKey: unknown, owner: string): cancelKey is string {
  return isTextWithin(cancelKey, 1, LONGEST_KEY) && cancelKey.includes(owner);
}

/** Where it is noted that what waits under `cancelKey` must not leave. */
export async function cancelRecordKey(owner: string, cancelKey: string): Promise<string> {
  return `roda.legacy-recovered.v3:${owner}:cancel:${await digestFile(encodeUtf8(cancelKey))}`;
}

export function isCancelRecord(record: unknown, owner: string, cancelKey: string): boolean {
  return (
    isExactRecord(record, ['v', 'owner', 'key', 'token']) &&
    record.v === 3 &&
    record.owner === owner &&
    record.key === cancelKey &&
    isHex(record.token, 64)
  );
}

/** The reader of the app. */
export const isLegacyRecoveryCancelled = createLegacyCancellationReader({
  async identity() {
    requireSignedIn();
    return getIdentity();
  },
  read: socialLetterStorage.get,
  watch: watchSession,
});
