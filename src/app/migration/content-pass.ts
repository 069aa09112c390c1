import { parseJsonRecord } from '@/basics/json';
import { giveWay } from '@/basics/pause';
import type { Identity } from '@/core/crypto/identity';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import {
  isLocalHistoryKey,
  LOCAL_CONTENT_LAYOUT,
  localContentLayoutKey,
  readLocalHistoryAsync,
  writeLocalHistoryAsync,
} from '@/core/storage/history/history-envelope';
import { ENVELOPE_START } from '@/core/storage/history/history-pages';
import { decryptLocalAsync, encryptLocalAsync } from '@/core/storage/history/large-history-crypto';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { attachmentBlobs } from '@/core/storage/media/blob-store';
import { keyValueStore } from '@/platform/key-value-store';
import { randomBytes } from '@/platform/random';
import { createMediaMigration } from './media-migration';
import { type LocalContentProgress, type LocalContentWork, stopTest } from './progress';

const NOTHING = { movedRecords: 0, movedBytes: 0, convertedRecords: 0 };

/** The stored text says that the profile's content has the present layout. */
const markerOf = (owner: string) => JSON.stringify({ v: LOCAL_CONTENT_LAYOUT, owner, complete: true });

async function isMigrated(owner: string): Promise<boolean> {
  const marker = parseJsonRecord(await attachmentBlobs.get(localContentLayoutKey(owner)));
  return marker?.v === LOCAL_CONTENT_LAYOUT && marker.owner === owner && marker.complete === true;
}

/** Has the next pass go through everything once more. */
export async function invalidateLocalContentLayout(owner: string): Promise<void> {
  await attachmentBlobs.remove(localContentLayoutKey(owner));
}

/** Where the histories of a profile lie, in a fixed order. */
async function localHistoryMigrationKeys(owner: string): Promise<readonly string[]> {
  const keys = await keyValueStore.getAllKeys();
  return keys.filter(key => isLocalHistoryKey(key, owner)).sort();
}

/**
 * Brings all stored content of a profile into the present layout, one key in each step: leftovers of a restore go, media moves
 * into the blob store, and histories get their present form. It can be broken off anywhere and begun anew.
 */
export function createLocalContentWork(identity: Identity, check: () => void): LocalContentWork {
  const owner = identity.publicKey;
  let isClean = false;
  let media: LocalContentWork | undefined;
  let base: LocalContentProgress | undefined;
  let histories: readonly string[] | undefined;
  let position = 0;
  let converted = 0;
  let isDone = false;

  /** False when somebody else has written the history meanwhile: it is read once more. */
  async function convertHistory(key: string, { wait }: ReturnType<typeof stopTest>, signal: AbortSignal) {
    const text = await wait(socialLetterStorage.get(key));
    if (text === null) return true;
    // One in the present form is opened all the same: that proves it whole.
    const value = await wait(readLocalHistoryAsync(key, text, identity, decryptLocalAsync, signal));
    if (text.startsWith(ENVELOPE_START)) return true;
    // Each half takes a while for a long history: the page gets a turn in between.
    await wait(giveWay());
    const next = await wait(writeLocalHistoryAsync(key, value, identity, randomBytes, encryptLocalAsync, signal));
    let isUnchanged = false;
    await wait(
      socialLetterStorage.change(key, current => {
        isUnchanged = current === text;
        return isUnchanged ? next : current;
      }),
    );
    if (isUnchanged) converted++;
    return isUnchanged;
  }

  return {
    async next(signal) {
      const stop = stopTest(signal, check);
      const { test, wait } = stop;
      test();
      if (!isClean) {
        isClean = (await wait(nativeProfile.cleanupOrphanStagesStep(test))).done;
        if (!isClean) return { ...NOTHING, done: false, phase: 'cleanup' };
        isDone = await wait(isMigrated(owner));
      }
      if (isDone) return { ...(base ?? NOTHING), done: true, phase: 'done' };

      media ??= await wait(createMediaMigration(identity, check));
      if (!base?.done) {
        base = await wait(media.next(signal));
        return { ...base, done: false, phase: base.done ? 'history' : base.phase };
      }

      histories ??= await wait(localHistoryMigrationKeys(owner));
      const key = histories[position];
      if (key !== undefined && (await convertHistory(key, stop, signal))) position++;
      const progress = { ...base, convertedRecords: base.convertedRecords + converted };
      if (key !== undefined) return { ...progress, done: false, phase: 'history' };

      const marker = markerOf(owner);
      await wait(attachmentBlobs.set(localContentLayoutKey(owner), marker));
      if ((await wait(attachmentBlobs.get(localContentLayoutKey(owner)))) !== marker) {
        throw new Error('Не удалось проверить завершение переноса. Данные сохранены.');
      }
      isDone = true;
      return { ...progress, done: true, phase: 'done' };
    },
  };
}
