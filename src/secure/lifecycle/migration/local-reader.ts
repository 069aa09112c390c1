/*
 * Takes one snapshot of the stored texts that may hold unsent work. The keys are listed once,
 * sorted by `readLocalKey`, and then read one after another, with limits on number and length
 * checked along the way. Nothing is decrypted here: `inspectSecureMigrationLocalMetadata` opens
 * the texts later, and the gate compares two snapshots as they are.
 */
import { leaseProfile } from '@/core/crypto/profile/profile-lease';
import { lettersKey } from '@/core/crypto/profile/stored-keys';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { pendingAttachmentJobCount } from '@/core/storage/media/attachment-jobs';
import { keyValueStore } from '@/platform/key-value-store';
import { readLocalKey } from './local-keys';

/** Texts that may hold work of the ordinary ways, by their keys, as they were at one look. */
export type SecureMigrationLocalMetadata = {
  readonly histories: readonly (readonly [key: string, text: string])[];
  /** Letters, marks, and the pages of groups. */
  readonly records: readonly (readonly [key: string, text: string])[];
  /**
   * Only the keys are kept, since an envelope is matched by name with the work that would send it.
   */
  readonly envelopeKeys: readonly string[];
  readonly activeUploads: number;
  /**
   * Counts all keys in the store, also those that have nothing to do with this owner.
   */
  readonly scannedKeys: number;
};

/** The screen stands still while these are opened. */
export const secureMigrationScanLimits = {
  keys: 50_000,
  histories: 256,
  historyBytes: 8_388_608,
  totalHistoryBytes: 33_554_432,
  messages: 50_000,
} as const;

function unverifiable(): Error {
  return new Error('Не удалось проверить локальные данные перед переходом на новую защиту. Данные не изменены.');
}

/**
 * Throws the one general error for whatever doesn't look as expected, and narrows the type of what
 * was tested for the lines after it.
 */
export function demandScan(isSound: boolean): asserts isSound {
  if (!isSound) throw unverifiable();
}

export type LocalReaderSources = {
  getAllKeys(): Promise<readonly string[]>;
  read(key: string): Promise<string | null>;
  /** Files that are being prepared or sent. */
  uploads(): number;
};

/** Only reads. */
export function createLocalReader({ getAllKeys, read, uploads }: LocalReaderSources) {
  return async (owner: string): Promise<SecureMigrationLocalMetadata> => {
    const keys = await getAllKeys();
    // Checked before the first text is read.
    if (keys.length > secureMigrationScanLimits.keys) {
      throw new Error('Локальная проверка превышает 50 000 ключей. Данные сохранены.');
    }
    const histories: [string, string][] = [];
    const records: [string, string][] = [];
    const envelopeKeys: string[] = [];
    let length = 0;
    // A key that was listed but has no text by now was removed in between, which stops the scan.
    // The total runs over histories and records together.
    const take = async (key: string): Promise<[string, string]> => {
      const text = await read(key);
      demandScan(text !== null && text.length <= secureMigrationScanLimits.historyBytes);
      length += text.length;
      demandScan(length <= secureMigrationScanLimits.totalHistoryBytes);
      return [key, text];
    };
    for (const key of keys) {
      const kind = readLocalKey(key, owner)?.kind;
      if (kind === 'envelope') envelopeKeys.push(key);
      else if (kind === 'personal' || kind === 'group') {
        // Checked before the read, so the 257th history isn't loaded any more.
        if (histories.length >= secureMigrationScanLimits.histories) {
          throw new Error('Локальная проверка превышает 256 историй. Данные сохранены.');
        }
        histories.push(await take(key));
      } else if (kind) records.push(await take(key));
    }
    // Letters are read a second time, to notice a change during the loop. If their key wasn't
    // listed, the comparison is with null, so letters that appeared meanwhile stop the reading
    // too.
    const letters = lettersKey(owner);
    if ((await read(letters)) !== (records.find(([key]) => key === letters)?.[1] ?? null)) {
      throw new Error('Локальные конверты изменились. Повторите подготовку защиты.');
    }
    return { histories, records, envelopeKeys, activeUploads: uploads(), scannedKeys: keys.length };
  };
}

/** Reads from this device's own store. */
export const readLocalMetadata = createLocalReader({
  getAllKeys: () => keyValueStore.getAllKeys(),
  read: socialLetterStorage.get,
  uploads: pendingAttachmentJobCount,
});

/** For the signed-in profile, which must stay the owner's. */
export async function readSecureMigrationLocalMetadata(owner: string): Promise<SecureMigrationLocalMetadata> {
  // The lease is taken before the identity is asked for, and the reading is waited for through
  // that same lease.
  const profile = leaseProfile('Профиль изменился.');
  if ((await profile.identity()).publicKey !== owner) throw new Error('Профиль изменился.');
  return profile.wait(readLocalMetadata(owner));
}
