/*
 * Binds the generic media move to one profile: which keys belong to it, which blob namespace each
 * goes to, and how a sealed record becomes a plain one. Keys and values are asked for only as the
 * returned work is stepped. Every step is guarded by the same check, which fails when the caller
 * wants a stop or when the identity no longer matches the copy taken at the start.
 */
import { inspectOutgoingEnvelope } from '@/account/profile-copy/outgoing-envelope';
import { isRecord } from '@/basics/record-checks';
import { type Identity, sameKeys } from '@/core/crypto/identity';
import { nativeBlobAdapter } from '@/core/storage/media/blob-store';
import {
  checkedMediaValue,
  isPlainMediaContentKey,
  mediaBlobNamespaceForKey,
  mediaRecordOf,
  OUTGOING_KEY,
  readPlainMedia,
} from '@/core/storage/media/media-records';
import { decryptLocalAsync } from '@/core/storage/media/native-sealing';
import { keyValueStore } from '@/platform/key-value-store';
import { createLocalMediaMigration, type MediaNamespace } from './local-media-migration';
import type { LocalContentWork } from './progress';

/** The move of a profile's media into the device's blob store. `check` throws when it must stop. */
export async function createMediaMigration(identity: Identity, check: () => void): Promise<LocalContentWork> {
  // Fields reassigned on the caller's object later show up as a difference in `sameKeys`, while
  // conversion goes on with the keys it began with.
  const own = { ...identity };
  const owner = own.publicKey;
  const isCurrent = () => {
    check();
    if (!sameKeys(identity, own)) throw new Error('Профиль изменился. Перенос приостановлен.');
  };
  isCurrent();

  /** Only a recording is large enough to move; a waiting text stays where it is. */
  async function outgoingNamespace(key: string): Promise<MediaNamespace | undefined> {
    // A key that does not match leaves both names undefined, and so stays where it is.
    const [, , peer, id] = OUTGOING_KEY.exec(key) ?? [];
    if (!peer || !id) return undefined;
    const text = await keyValueStore.getItem(key);
    // The profile may have changed during the read. This stands outside the `try` below, which
    // would otherwise swallow the stop and take it for a text that stays.
    isCurrent();
    if (text === null) return undefined;
    try {
      const { type, data } = inspectOutgoingEnvelope(text, own, peer, id);
      const hasVoice = type === 'voice' || (type === 'social' && isRecord(data) && data.voice !== undefined);
      return hasVoice ? 'voice' : undefined;
    } catch {
      // An envelope that cannot be inspected is left in place like a text, and the pass goes on to
      // the next key.
      return undefined;
    }
  }

  return createLocalMediaMigration(
    {
      async legacyKeys() {
        const keys = await keyValueStore.getAllKeys();
        // Only a first sieve: a history key that gets through is judged again by `classifyLegacy`,
        // which may still leave it.
        return keys.filter(key => mediaBlobNamespaceForKey(key, owner));
      },
      async classifyLegacy(key) {
        if (key.startsWith('roda.history.v1:')) return outgoingNamespace(key);
        return mediaBlobNamespaceForKey(key, owner) ?? undefined;
      },
      legacyValue: (namespace, key) => nativeBlobAdapter(namespace).legacyValue(key),
      move: (namespace, key, stop) => nativeBlobAdapter(namespace).migrateLegacy(key, stop),
      keys: namespace => nativeBlobAdapter(namespace).keys(),
      get: (namespace, key) => nativeBlobAdapter(namespace).get(key),
      contentKey: key => isPlainMediaContentKey(key, owner),
      async convert(key, text) {
        if (!isPlainMediaContentKey(key, owner)) return text;
        const plain = readPlainMedia(text, owner);
        // Opened elsewhere, and checked once: the page must stay free.
        const value = plain?.value ?? checkedMediaValue(await decryptLocalAsync(text, own));
        // The caller compares these results as text. A sealed and a plain copy of one value must
        // come out the same here, or the older one is reported as different instead of being
        // removed.
        return mediaRecordOf(key, value, owner);
      },
      replace: (namespace, key, expected, value, stop) =>
        nativeBlobAdapter(namespace).replaceIfUnchanged(key, expected, value, stop),
      finalize: (namespace, key, legacy, value, stop) =>
        nativeBlobAdapter(namespace).finalizeLegacyCopy(key, legacy, value, stop),
    },
    isCurrent,
  );
}
