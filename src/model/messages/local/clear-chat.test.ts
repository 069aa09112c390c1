import { expect, test } from 'vitest';
import { encodeMediaBase64 } from '@/core/crypto/codecs';
import { encryptLocal } from '@/core/crypto/local-sealing';
import { random } from '@/core/crypto/profile/native-profile';
import { writeLocalHistory } from '@/core/storage/history/history-envelope';
import { loadAttachment, saveAttachment } from '@/core/storage/media/attachment-store';
import { attachmentBlobs, voiceBlobs } from '@/core/storage/media/blob-store';
import {
  device,
  emptyDeviceBeforeEach,
  fileOf,
  peer,
  switchedOffAfter,
} from '@/core/storage/media/media-device.fixture';
import { saveVoice } from '@/core/storage/media/voice-store';
import { files } from '@/platform/files.memory';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { socialLettersKey } from '../../letters/letter-store';
import { letter } from '../../letters/letters.fixture';
import { loadLocalChatMessages, personalHistoryKeys } from './chat-loaders';
import { chatClearedAt, clearLocalChat } from './clear-chat';
import { fileKeysPrefix } from './file-keys';
import { messageOf, storeChat, storedHistories } from './stored-chat.fixture';

emptyDeviceBeforeEach();

const { attachment, bytes } = await fileOf(1000);
const voice = { mime: 'audio/ogg', duration: 5, bytes: 1000 } as const;
const file = messageOf('1', { attachment });
const recording = messageOf('2', { voice });
const answered = messageOf('3', { from: 'peer', reactions: { me: { emoji: '👍', time: 1, id: 'f'.repeat(32) } } });
const outbox = (id: string) => `${personalHistoryKeys(device.identity.publicKey, peer)[2]}:outbox:${id}`;

async function fillChat() {
  await storeChat([messageOf('4')], undefined, [file, recording, answered]);
  await saveAttachment(device.identity, peer, file.id, attachment, bytes);
  await loadAttachment(device.identity, peer, 'me', file.id, attachment);
  await saveVoice(device.identity, peer, 'me', recording.id, { ...voice, base64: encodeMediaBase64(bytes) });
  await voiceBlobs.set(outbox(recording.id), 'packet');
  for (const id of [file.id, 'f'.repeat(32)]) await keyValueStore.setItem(outbox(id), 'packet');
  const relay = personalHistoryKeys(device.identity.publicKey, peer)[2];
  await keyValueStore.setItem(`${fileKeysPrefix(relay)}me:${file.id}`, encryptLocal({}, device.identity, random));
}

async function expectNothingLeft() {
  expect(await loadLocalChatMessages(peer)).toEqual([]);
  const [offline, direct, relay] = await storedHistories();
  expect([...offline!, ...relay!].every(({ deleted, text }) => deleted && text === '')).toBe(true);
  expect([direct, offline!.length, relay!.length]).toEqual([null, 1, 3]);
  const prepared = await files.list(`${files.documents}rivu-local-media-v1/${device.identity.publicKey}`);
  const chats = await Promise.all(prepared.map(({ uri }) => files.list(uri)));
  expect([await attachmentBlobs.keys(), await voiceBlobs.keys(), chats.flat()]).toEqual([[], [], []]);
  expect([...keyValueStore.entries.keys()].filter(key => /:(?:outbox|file-key):/.test(key))).toEqual([]);
  expect([...keyValueStore.entries.values()].filter(text => text.includes('Сообщение'))).toEqual([]);
}

test('an interrupted clear leaves every message whole or gone, and the next one finishes it', async () => {
  for (let landed = 0, isDone = false; !isDone; landed++) {
    files.held.clear();
    keyValueStore.entries.clear();
    await fillChat();
    const before = await loadLocalChatMessages(peer);
    isDone = await switchedOffAfter(landed, () => clearLocalChat(peer));
    const left = await loadLocalChatMessages(peer);
    expect(before).toEqual(expect.arrayContaining(left));
    if (left.some(({ id }) => id === file.id)) await loadAttachment(device.identity, peer, 'me', file.id, attachment);
    expect((await chatClearedAt(peer)) > 0).toBe(isDone);
    if (!isDone) await clearLocalChat(peer);
    await expectNothingLeft();
  }
});

test('an envelope keeps the media that it shares with a message', async () => {
  await fillChat();
  const other = 'd'.repeat(64);
  const letters = [letter('1', { peer, id: file.id }), letter('1', { peer: other, id: recording.id })];
  const key = socialLettersKey(device.identity);
  keyValueStore.entries.set(key, writeLocalHistory(key, letters, device.identity, random));
  await clearLocalChat(peer);
  expect([(await attachmentBlobs.keys()).length, await voiceBlobs.keys()]).toEqual([1, [outbox(file.id)]]);
});

test('the covers of the two stay, with their pictures', async () => {
  const cover = messageOf('5', { attachment, profileCover: { revision: 'c'.repeat(32), updatedAt: 1 } });
  await storeChat(undefined, undefined, [recording, cover]);
  await saveAttachment(device.identity, peer, cover.id, attachment, bytes);
  await clearLocalChat(peer);
  const [, , relay] = await storedHistories();
  expect(relay!.filter(({ deleted }) => !deleted)).toEqual([cover]);
  expect(await loadAttachment(device.identity, peer, 'me', cover.id, attachment)).toBeDefined();
});

test('an empty chat gets a time and nothing else; a damaged one stays as it is', async () => {
  expect(await chatClearedAt(peer)).toBe(0);
  const time = await clearLocalChat(peer);
  expect([await chatClearedAt(peer), keyValueStore.entries.size]).toEqual([time, 1]);
  const key = `roda.chat-cleared.v1:${device.identity.publicKey}:${peer}`;
  keyValueStore.entries.set(key, encryptLocal('soon', device.identity, random));
  expect(await chatClearedAt(peer)).toBe(0);

  await storeChat([{ ...messageOf('1'), text: 5 as never }]);
  const before = new Map(keyValueStore.entries);
  await expect(clearLocalChat(peer)).rejects.toThrow('История повреждена; она не была перезаписана.');
  expect(keyValueStore.entries).toEqual(before);
});
