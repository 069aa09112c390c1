import { recordBadgeDelivery } from '@/android/push/badge/delivered-list';
import { nativeNotificationPolicyChanged } from '@/android/reception/notification-policy';
import { createSerialQueue } from '@/basics/serial-queue';
import { digestFile } from '@/core/crypto/codecs';
import { openGroupMediaPayload, sealGroupMediaPayload } from '@/core/crypto/group-media-cipher';
import { groupsKey } from '@/core/crypto/profile/stored-keys';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { attachmentBlobs } from '@/core/storage/media/blob-store';
import {
  beginLocalMedia,
  decryptLocalMedia,
  encryptLocalMedia,
  type LocalMediaSession,
  readLocalPreparedMedia,
} from '@/core/storage/media/media-session';
import {
  guardPreparedMediaContext,
  invalidatePreparedMedia,
  invalidatePreparedMediaScope,
  loadPreparedMedia,
  savePreparedMedia,
} from '@/core/storage/media/prepared-media';
import { keyValueStore } from '@/platform/key-value-store';
import { isLegacyRecoveryCancelled } from '@/secure/lifecycle/cancellations';
import type { GroupStorage } from './group-storage-type';
import { countWrites } from './write-counts';

const blobChanges = createSerialQueue();

const revisions = countWrites(keyValueStore);

/** Who gets notices of which groups is stored with the list of groups. */
function tellOfChange(key: string, before: string | null, after: string | null): void {
  if (before !== after && key.startsWith(groupsKey(''))) nativeNotificationPolicyChanged();
}

/** The storage of the app. */
export const groupStorage: GroupStorage = {
  get: socialLetterStorage.get,
  async change(key, update) {
    let texts: [before: string | null, after: string | null] = [null, null];
    await socialLetterStorage.change(key, current => {
      texts = [current, update(current)];
      return texts[1];
    });
    tellOfChange(key, ...texts);
  },
  inTurn: socialLetterStorage.inTurn,
  getMany: async keys => (await keyValueStore.multiGet(keys)).map(([, text]) => text),
  keys: keyValueStore.getKeys,
  async write(changes, condition) {
    const isStored = await keyValueStore.write(changes, condition);
    const [key, before] = condition;
    if (isStored) for (const [changed, text] of changes) if (changed === key) tellOfChange(key, before, text);
    return isStored;
  },
  revision: revisions,

  blobGet: attachmentBlobs.get,
  blobSet: attachmentBlobs.set,
  blobGetOrSet: attachmentBlobs.getOrSet,
  blobRemove: attachmentBlobs.remove,
  blobRemovePrefix: attachmentBlobs.removePrefix,
  blobChange: (key, update) =>
    blobChanges.run('', async () => {
      const next = update(await attachmentBlobs.get(key));
      await attachmentBlobs.set(key, next);
      return next;
    }),

  digest: digestFile,
  payloadSeal: (value, payloadKey, _random, signal) => sealGroupMediaPayload(value, payloadKey, signal),
  payloadOpen: openGroupMediaPayload,
  blobSeal: (value, identity, _random, signal) =>
    withSession(identity, signal, session => encryptLocalMedia(value, session)),
  blobOpen: (sealed, identity, signal) => withSession(identity, signal, session => decryptLocalMedia(sealed, session)),

  invalidatePreparedMedia: (groupId, message, identity) =>
    invalidatePreparedMedia(identity, `group:${groupId}`, message),
  invalidatePreparedGroup: (groupId, identity) => invalidatePreparedMediaScope(identity, `group:${groupId}`),
  guardPreparedMediaContext,
  readPreparedMedia: (context, message, signal) =>
    withSession(context.identity, signal, async session => {
      const file = await loadPreparedMedia(context, message, session.signal);
      if (!file) return undefined;
      session.check();
      await context.assertAvailable();
      const bytes = await readLocalPreparedMedia(file, session);
      await context.assertAvailable();
      session.check();
      return bytes;
    }),
  async savePreparedMedia(context, message, bytes, name, signal) {
    await savePreparedMedia(context, message, bytes, name, signal);
  },

  legacyRecoveryCancelled: isLegacyRecoveryCancelled,
  processed: recordBadgeDelivery,
};

async function withSession<Result>(
  identity: Parameters<typeof beginLocalMedia>[0],
  signal: AbortSignal | undefined,
  work: (session: LocalMediaSession) => Promise<Result>,
): Promise<Result> {
  const session = await beginLocalMedia(identity, signal);
  try {
    return await work(session);
  } finally {
    session.close();
  }
}
