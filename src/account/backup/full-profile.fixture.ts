import { groupStorage } from '@/chat/groups/storage/group-storage';
import { digestFile, encodeMediaBase64 } from '@/core/crypto/codecs';
import { type Identity, makeIdentity } from '@/core/crypto/identity';
import { device, sealed, signedInDevice } from '@/core/crypto/profile/device.fixture';
import { type PeerPacketType, seal } from '@/core/crypto/sealed-packets';
import { FILE_PART_BYTES, partCount } from '@/core/formats/attachment-limits';
import { type GroupHistoryValue, readGroupHistory, writeGroupHistory } from '@/core/storage/history/group-history';
import { localHistoryKind, writeLocalHistory } from '@/core/storage/history/history-envelope';
import { personalHistoryDisk } from '@/core/storage/history/history-pages';
import { attachmentPrefix, saveAttachment } from '@/core/storage/media/attachment-store';
import { attachmentBlobs, voiceBlobs } from '@/core/storage/media/blob-store';
import { encodePlainMedia } from '@/core/storage/media/media-records';
import { markStreamedVideo } from '@/core/storage/media/streamed-video-marks';
import { saveVoice } from '@/core/storage/media/voice-store';
import { draftStores } from '@/model/letters/drafts/draft-stores';
import { createGroupWire } from '@/model/messages/groups/group-wire';
import { openStoredWire, storedWire } from '@/model/messages/groups/stored-wire';
import { provideStreamingVideos } from '@/model/messages/local/chat-loaders';
import { mediaV2FinalCard, mediaV2ProvisionalAttachment } from '@/model/messages/streaming-video-card';
import { files } from '@/platform/files.memory';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { randomBytes } from '@/platform/random';
import { deviceRecords } from '@/secure/protocol/journals/device-records';
import { createSecureQuarantine } from '@/secure/protocol/journals/quarantine';

export const hexOf = (number: number, length = 64) => number.toString(16).padStart(length, '0');
export const film = randomBytes(FILE_PART_BYTES + 5);
/** Of a letter that is being written. */
export const draftPhoto = (owner: string) => `${draftStores.support.folderOf(owner)}photo`;
export const SERVER = 'https://rivu.test';

async function storeHistory(identity: Identity, peer: string, messages: object[]): Promise<void> {
  const key = `roda.history.v1:${identity.publicKey}:${peer}:vps-relay`;
  await personalHistoryDisk.setItem(key, writeLocalHistory(key, messages, identity, randomBytes));
}

async function fileOf(bytes: Uint8Array, kind: 'file' | 'image' = 'file') {
  const [name, mime] = kind === 'file' ? ['notes.pdf', 'application/pdf'] : ['photo.jpg', 'image/jpeg'];
  return { name, mime, kind, bytes: bytes.length, parts: partCount(bytes.length), digest: await digestFile(bytes) };
}

/** Signs somebody in and fills the phone as years would: chats, files, recordings, a streamed video, groups, and the rest. */
export async function fillPhone({
  contacts = 3,
  messages = 5,
  photos = 1,
  photoBytes = 1000,
  fileBytes = 2 * FILE_PART_BYTES + 11,
} = {}): Promise<Identity> {
  const identity = await signedInDevice();
  const owner = identity.publicKey;
  const put = (name: string, value: unknown, rest = '') =>
    device.disk.set(`${name}:${owner}${rest}`, sealed(value, identity));
  device.disk.set('roda.preferences.v1', JSON.stringify({ version: 1, displayName: 'Анна', mode: 'vps-relay' }));
  device.disk.set('roda.theme.v1', 'night');
  put('roda.server-access.v1', { url: SERVER });
  put('roda.account.v1', { login: 'anna', url: SERVER });
  const people = Array.from({ length: contacts }, (_, place) => hexOf(place + 1));
  put(
    'roda.contacts.v1',
    people.map(publicKey => ({
      ...{ name: publicKey.slice(-3), publicKey, mode: 'vps-relay' },
      profilePhoto: `data:image/jpeg;base64,${'A'.repeat(20_000)}`,
    })),
  );

  const [friend] = people as [string];
  const voice = { mime: 'audio/webm', duration: 900, bytes: 3 } as const;
  await saveVoice(identity, friend, 'peer', hexOf(1, 32), { ...voice, base64: 'AAAA' });
  const attachments: object[] = [];
  for (let place = 0; place < photos; place++) {
    const bytes = randomBytes(photoBytes);
    const attachment = await fileOf(bytes, place % 2 ? 'file' : 'image');
    await saveAttachment(identity, friend, hexOf(100 + place, 32), attachment, bytes);
    attachments.push({
      id: hexOf(100 + place, 32),
      from: 'me',
      text: 'Фото',
      status: 'delivered',
      time: 9,
      attachment,
    });
  }
  const large = randomBytes(fileBytes);
  const attachment = await fileOf(large);
  await saveAttachment(identity, friend, hexOf(2, 32), attachment, large);

  const video = {
    ...{ sourceBytes: 9, actualBytes: film.length, actualSegments: 2, durationMs: 1000, segmentDurationMs: 500 },
    digest: await digestFile(film),
  };
  const provisional = mediaV2ProvisionalAttachment({ name: 'film.mp4', reservedBytes: film.length });
  await markStreamedVideo(identity, friend, 'me', hexOf(3, 32));
  await files.write(`${files.documents}film`, film);
  provideStreamingVideos(() => ({
    resource: async () => ({ uri: `${files.documents}film`, bytes: film.length }),
  }));

  // A download that broke off, and one that its sender took back.
  const coming = { ...attachment, delivery: { v: 1 } };
  await attachmentBlobs.set(`${attachmentPrefix(identity, friend, 'peer', hexOf(5, 32))}pending-commit`, '1');
  const special = [
    { id: hexOf(1, 32), from: 'peer', text: '', status: 'delivered', time: 1, voice },
    { id: hexOf(2, 32), from: 'me', text: 'notes.pdf', status: 'delivered', time: 2, attachment },
    {
      id: hexOf(3, 32),
      from: 'me',
      text: 'Видео',
      status: 'delivered',
      time: 3,
      ...mediaV2FinalCard(provisional, video),
    },
    {
      id: hexOf(5, 32),
      from: 'peer',
      text: '',
      status: 'delivered',
      time: 4,
      attachment: coming,
      mediaDownload: 'failed',
    },
    { id: hexOf(6, 32), from: 'peer', text: '', status: 'delivered', time: 5, attachment },
    // A film that hasn't left yet.
    {
      id: hexOf(9, 32),
      from: 'me',
      text: 'Видео',
      status: 'pending',
      time: 6,
      attachment: provisional,
      mediaV2: {
        ...{ v: 2, state: 'open', sourceBytes: 9, reservedBytes: film.length },
        ...{ maxSegments: 2, durationMs: 1000, segmentDurationMs: 500 },
      },
    },
  ];
  device.disk.set(`roda.media-removed.v1:${owner}:${friend}:peer:${hexOf(6, 32)}`, '1');
  for (const [place, peer] of people.entries()) {
    const talk = Array.from({ length: messages }, (_, number) => ({
      id: hexOf(1000 + number, 32),
      from: number % 2 ? 'me' : 'peer',
      text: `Сообщение ${number}: завтра в семь у фонтана?`,
      status: 'delivered',
      time: 1000 + number,
      readAt: 2000 + number,
    }));
    await storeHistory(identity, peer, [...(place ? [] : [...special, ...attachments]), ...talk]);
  }

  const place = `${hexOf(7, 32)}:${hexOf(8, 32)}`;
  const groupKey = `roda.group-history.v1:${owner}:${place}`;
  const own = { author: owner, senderEpoch: hexOf(8, 32), from: 'me', status: 'delivered' };
  const groupFile = {
    ...own,
    id: hexOf(2, 32),
    text: 'notes.pdf',
    time: 2,
    attachment: await fileOf(new Uint8Array(3)),
  };
  // So many that they lie in pages.
  const talk = Array.from({ length: 100 }, (_, number) => ({
    ...own,
    id: hexOf(1000 + number, 32),
    text: 'Всем привет',
    time: 3 + number,
  }));
  const group = {
    messages: [groupFile, ...talk],
    controls: [],
    muted: false,
  };
  const nothing = { value: { messages: [] }, text: null, pages: new Map(), unlisted: [] };
  await writeGroupHistory<GroupHistoryValue>(groupKey, groupStorage, identity, nothing, group);
  const part = { index: 0, base64: encodeMediaBase64(new Uint8Array(3)) };
  await attachmentBlobs.set(
    `group-file:${owner}:${place}:${owner}:${hexOf(2, 32)}:part:0`,
    encodePlainMedia(part, owner),
  );
  put('roda.groups.v1', [{ id: hexOf(7, 32), state: 'left' }]);

  // What still waits to be sent: a text in the group, and to somebody a recording and a part of a file.
  const boris = makeIdentity(randomBytes).publicKey;
  const outbox = `roda.history.v1:${owner}:${boris}:vps-relay:outbox:`;
  const waiting = (number: number, type: PeerPacketType, data: object) => {
    const packet = { v: 1, id: hexOf(number, 32), from: owner, to: boris, mode: 'vps-relay', time: 1, type } as const;
    return JSON.stringify(seal({ ...packet, data: { ...data } }, identity, randomBytes));
  };
  const members = [owner, boris].map(publicKey => ({ publicKey, epoch: hexOf(8, 32) }));
  const said = { kind: 'text', messageId: hexOf(3, 32), time: 3, data: { text: 'Кто берёт палатку?' } } as const;
  const audience = { groupId: hexOf(7, 32), revision: 1, epoch: hexOf(8, 32), members };
  const wire = await createGroupWire({ ...audience, ...said }, identity, randomBytes, digestFile);
  await attachmentBlobs.set(
    `group-file:${owner}:${place}:outbox:${hexOf(3, 32)}`,
    storedWire(wire, identity, randomBytes),
  );
  await attachmentBlobs.set(`file:${owner}:${boris}:me:${hexOf(4, 32)}:wire:0`, waiting(4, 'file-part', part));
  await voiceBlobs.set(`${outbox}${hexOf(5, 32)}`, waiting(5, 'voice', { voice: { ...voice, base64: 'AAAA' } }));
  device.disk.set(`${outbox}${hexOf(6, 32)}`, waiting(6, 'text', { text: 'Привет' }));

  const relayed = { conversation: hexOf(9), payload: 'AA==', epoch: 1 };
  const sender = { account: hexOf(9), device: hexOf(9, 32), signatureKey: hexOf(9) };
  const entry = { queueId: hexOf(9, 32), id: hexOf(9, 32), message: { ...relayed, sender } };
  await createSecureQuarantine(deviceRecords('')).quarantine(owner, entry, 'unknown');

  put('roda.story-views.v1', [{ peer: friend, id: hexOf(1, 32), expires: 1 }]);
  device.disk.set(`roda.photo-point-seen.v1:${owner}:chat:1`, '1');
  device.disk.set(`roda.composer-draft.v1:${owner}:personal:${friend}`, '{"v":1,"text":"Слушай","stamp":"1"}');
  device.disk.set(`rivu.support-draft.v1:${owner}`, '{"text":"Не приходит код"}');
  await files.write(draftPhoto(owner), 'AAAA');
  // Of somebody who has written to all people on the server.
  device.disk.set(`roda.history.v1:${owner}:${friend}:vps-relay:admin-import-revision`, '5');
  // Belongs to the secure engine of this phone.
  put('roda.secure-activation.v3', { v: 3 });
  return identity;
}

/** What a person would find: each record with what it holds, however it is stored or sealed. */
export async function foundOnPhone(identity: Identity): Promise<Map<string, string | null>> {
  const found = new Map<string, string | null>();
  for (const key of await keyValueStore.getAllKeys()) {
    if (localHistoryKind(key, identity.publicKey) === 'group') {
      const { value } = await readGroupHistory(key, groupStorage, identity, value => value as GroupHistoryValue);
      found.set(key, JSON.stringify(value));
    } else if (!/:(?:history-)?page:/.test(key)) found.set(key, await personalHistoryDisk.getItem(key));
  }
  for (const [key, value] of device.blobs) {
    if (value === null || !key.includes(identity.publicKey)) continue;
    const isWire = /group-file:.*:outbox:/.test(key);
    found.set(key, isWire ? JSON.stringify(openStoredWire(value, identity)) : value);
  }
  return found;
}
