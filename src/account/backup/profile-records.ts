import { secureArchiveBlobPrefixes, selectSecureArchiveBlobKeys } from '@/core/crypto/archive/archive-keys';
import type { Identity } from '@/core/crypto/identity';
import type { ProfileLease } from '@/core/crypto/profile/profile-lease';
import { lettersKey } from '@/core/crypto/profile/stored-keys';
import { partCount } from '@/core/formats/attachment-limits';
import { attachmentBlobs, voiceBlobs } from '@/core/storage/media/blob-store';
import { draftStores } from '@/model/letters/drafts/draft-stores';
import { files } from '@/platform/files';
import { keyValueStore } from '@/platform/key-value-store';
import { profileCopyAllowsKey } from '../profile-copy/profile-copy';
import type { BackupRecord } from './archive-format';
import { backupLocalContentRecord } from './local-records';
import { lostMediaRecords } from './lost-media';
import type { MessageMedia } from './message-media';
import { backupPreferenceKeys } from './preferences';
import { exportProfile, nativeVoiceArchiveKeys } from './profile-export';
import { storedValue } from './stored-value';
import { type FoundVideo, isVideoMark, streamedVideoRecords, streamedVideos, withFilms } from './streamed-videos';

/** Somebody wrote while the records were read: they may not belong together. */
export class RecordsChanged extends Error {
  constructor() {
    super('Во время подготовки данные изменились. Повторите создание полной копии.');
  }
}

/** The way through the records: the rest is that through files and recordings. */
const RECORDS = 0.2;

const SEALED_PART = /:wire(?:-compact)?:|:outbox:|:wire:/;

type RecordsWatch = {
  progress(share: number): void;
  /** Hears of the contacts from whose chats files are missing, one for each file. */
  lost(contacts: readonly string[]): void;
};

/**
 * All that the device has of the open profile, in the order in which a restore wants it. What comes after the records was
 * there when they were read, and each value is read when it is due. `before` knows what the records so far have said.
 */
export async function* profileRecords(
  profile: ProfileLease,
  before: { readonly told: MessageMedia },
  { progress, lost }: RecordsWatch,
): AsyncGenerator<BackupRecord> {
  const identity = await profile.identity();
  const ownLetters = lettersKey(identity.publicKey);
  let isChanged = false;
  const unwatch = keyValueStore.watch(keys => {
    isChanged ||= keys.some(key => key === ownLetters || profileCopyAllowsKey(key, identity.publicKey));
  });
  const voices = await nativeVoiceArchiveKeys(identity);
  let parts: string[];
  let videos: FoundVideo[];
  try {
    const { text, others } = await exportProfile(identity, voices);
    yield { store: 'profile', key: '', value: text };
    for (const [key, value] of await keyValueStore.multiGet(backupPreferenceKeys)) {
      if (value !== null) yield { store: 'preference', key, value };
    }
    const letters = await keyValueStore.getItem(ownLetters);
    if (letters !== null) yield await backupLocalContentRecord('social', ownLetters, letters, identity);
    for (const [at, key] of others.entries()) {
      const value = await profile.wait(storedValue(key, identity));
      if (value !== null) yield { store: 'value', key, value };
      progress((RECORDS * (at + 1)) / others.length);
    }
    for (const { folderOf, mediaKey } of Object.values(draftStores)) {
      for (const { uri, name } of await files.list(folderOf(identity.publicKey))) {
        yield { store: 'value', key: mediaKey(identity.publicKey, name), value: await files.readText(uri) };
      }
    }
    const stored = await attachmentKeys(identity);
    parts = stored.parts;
    videos = await profile.wait(withFilms(await streamedVideos(stored.marks)));
    lost(yield* lostMediaRecords(before.told, { parts, videos, voices }, identity));
    if (isChanged) throw new RecordsChanged();
  } finally {
    unwatch();
  }

  const ofVideos = videos.reduce((sum, { bytes }) => sum + partCount(bytes), 0);
  const total = parts.length + ofVideos + voices.length;
  let done = 0;
  const step = () => progress(RECORDS + ((1 - RECORDS) * ++done) / total);
  for (const key of parts) {
    const value = await profile.wait(attachmentBlobs.get(key));
    if (value !== null) yield await backupLocalContentRecord('attachment', key, value, identity);
    // What waited to be sent has left.
    else if (!SEALED_PART.test(key)) throw new Error('Список файлов изменился. Повторите создание копии.');
    step();
  }
  for (const video of videos) {
    for await (const record of streamedVideoRecords(video, identity)) {
      profile.check();
      yield record;
      step();
    }
  }
  for (const key of voices) {
    const value = await profile.wait(voiceBlobs.get(key));
    if (value === null) throw new Error('Список голосовых изменился. Повторите создание копии.');
    yield await backupLocalContentRecord('voice', key, value, identity);
    step();
  }
}

/** The parts of a file in their order, one file after the other; and what tells of streamed videos. */
export async function attachmentKeys(identity: Identity): Promise<{ parts: string[]; marks: string[] }> {
  const { publicKey } = identity;
  const media = [
    ...(await attachmentBlobs.keys(`file:${publicKey}:`)),
    ...(await attachmentBlobs.keys(`group-file:${publicKey}:`)),
  ];
  const archived: string[] = [];
  for (const prefix of secureArchiveBlobPrefixes(publicKey)) archived.push(...(await attachmentBlobs.keys(prefix)));
  // A download that broke off has left its fence: the next one begins anew.
  const kept = media.filter(key => !isVideoMark(key) && !key.endsWith(':pending-commit'));
  return {
    parts: [...inOrder(kept), ...selectSecureArchiveBlobKeys(archived, publicKey).sort()],
    marks: media.filter(isVideoMark),
  };
}

function inOrder(keys: readonly string[]): string[] {
  const numbered = keys.map(key => [key.replace(/\d+$/, number => number.padStart(3, '0')), key] as const);
  return numbered.sort(([one], [other]) => (one < other ? -1 : 1)).map(([, key]) => key);
}
