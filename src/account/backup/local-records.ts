import type { Identity } from '@/core/crypto/identity';
import { isLocalHistoryKey, readLocalHistory } from '@/core/storage/history/history-envelope';
import { isPlainMediaContentKey, readPlainMedia } from '@/core/storage/media/media-records';
import { encryptLocalAsync } from '@/core/storage/media/native-sealing';
import { isStoredWire, openStoredWire } from '@/model/messages/groups/stored-wire';
import type { BackupRecord } from './archive-format';

/** A stored value as a record of an archive: what lies plain on the device is sealed there. */
export async function backupLocalContentRecord(
  store: 'social' | 'attachment' | 'voice',
  key: string,
  value: string,
  identity: Identity,
): Promise<BackupRecord> {
  const owner = identity.publicKey;
  const plain =
    store === 'social' && isLocalHistoryKey(key, owner) && !value.startsWith('{"nonce":')
      ? { value: readLocalHistory(key, value, identity) }
      : store === 'attachment' && isStoredWire(value)
        ? { value: openStoredWire(value, identity) }
        : isPlainMediaContentKey(key, owner) && readPlainMedia(value, owner);
  if (!plain) return { store, key, value };
  return { store, key, value: await encryptLocalAsync(plain.value, identity), clear: plain.value };
}
