import { expect, test } from 'vitest';
import { encodeMediaBase64 } from '@/core/crypto/codecs';
import { random } from '@/core/crypto/profile/native-profile';
import { setPairState } from '@/core/storage/history/pair-state';
import { saveAttachment } from '@/core/storage/media/attachment-store';
import { device, emptyDeviceBeforeEach, fileOf, peer } from '@/core/storage/media/media-device.fixture';
import { mediaRemovedKey } from '@/core/storage/media/personal-media-guards';
import { MEDIA_REMOVED } from '@/core/storage/media/prepared-media';
import { saveVoice } from '@/core/storage/media/voice-store';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { saveHistoryDeletions } from '../deletion-marks';
import type { ChatMessage } from '../message-records';
import {
  loadLocalChatFile,
  loadLocalChatMediaV2,
  loadLocalChatMessages,
  localPreparedMediaContext,
  personalHistoryKeys,
  provideStreamingVideos,
  type StreamingVideos,
} from './chat-loaders';
import { messageOf, storeChat } from './stored-chat.fixture';

emptyDeviceBeforeEach();

const { attachment, bytes } = await fileOf(1000);
const video = { ...attachment, name: 'Море.mp4', mime: 'video/mp4', kind: 'video', delivery: { v: 1 } } as const;
const card = {
  v: 2,
  state: 'final',
  sourceBytes: 5000,
  durationMs: 900,
  segmentDurationMs: 500,
  actualBytes: 1000,
  actualSegments: 2,
  digest: attachment.digest,
} as const;

test('the messages of all three histories, without the deleted ones', async () => {
  await storeChat([messageOf('3')], undefined, [messageOf('1'), messageOf('2'), messageOf('4', { deleted: true })]);
  const { identity } = device;
  const relay = personalHistoryKeys(identity.publicKey, peer)[2];
  await saveHistoryDeletions(keyValueStore, relay, identity, [messageOf('2')], random);
  expect((await loadLocalChatMessages(peer)).map(({ id }) => id[0])).toEqual(['1', '3']);
  await expect(loadLocalChatMessages(peer, AbortSignal.abort())).rejects.toMatchObject({ name: 'AbortError' });
  await expect(loadLocalChatMessages('../x')).rejects.toThrow('Ключ собеседника');
});

test('media is read only while its message stands for it', async () => {
  const shown = messageOf('1', { attachment });
  const deleted = messageOf('2', { attachment, deleted: true });
  const lasting = messageOf('3', { attachment });
  await storeChat(undefined, undefined, [shown, deleted, lasting]);
  const other = { ...shown, attachment: { ...attachment, digest: 'd'.repeat(64) } };
  for (const gone of [deleted, other, messageOf('4')]) {
    await expect(localPreparedMediaContext(peer, gone)).rejects.toThrow('Медиа больше недоступно.');
  }
  const contexts = [await localPreparedMediaContext(peer, shown), await localPreparedMediaContext(peer, lasting)];
  keyValueStore.entries.set(mediaRemovedKey(device.identity.publicKey, peer, shown), '1');
  await expect(contexts[0]!.assertAvailable()).rejects.toThrow(MEDIA_REMOVED);
  await contexts[1]!.assertAvailable();

  // The chat goes on.
  const later = messageOf('4', { attachment });
  await storeChat(undefined, undefined, [lasting, later]);
  await (await localPreparedMediaContext(peer, later)).assertAvailable();
  await expect(localPreparedMediaContext(peer, shown)).rejects.toThrow('Медиа больше недоступно.');
});

test('the file or the recording of a message', async () => {
  const voice = { mime: 'audio/ogg', duration: 5, bytes: 1000 } as const;
  const [file, recording] = [messageOf('1', { attachment }), messageOf('2', { voice })];
  await saveAttachment(device.identity, peer, file.id, attachment, bytes);
  await saveVoice(device.identity, peer, 'me', recording.id, { ...voice, base64: encodeMediaBase64(bytes) });
  expect(await loadLocalChatFile(peer, file)).toEqual({ mime: attachment.mime, bytes });
  expect(await loadLocalChatFile(peer, recording)).toEqual({ mime: 'audio/ogg', bytes });
  await expect(loadLocalChatFile(peer, messageOf('3'))).rejects.toThrow('В сообщении нет файла.');
});

const resource: StreamingVideos['resource'] = async ({ transferId, direction, bytes }) => ({
  uri: `file:///${direction}/${transferId}`,
  bytes,
});
const missing = 'Локальная копия потокового видео недоступна.';
const open = { ...card, state: 'open', reservedBytes: 1000, maxSegments: 2 } as const;

test.each<[string, Partial<ChatMessage>, StreamingVideos | undefined]>([
  ['', {}, { resource }],
  [missing, { mediaV2: { ...card, digest: 'd'.repeat(64) } }, { resource }],
  [missing, { mediaV2: open }, { resource }],
  [missing, {}, undefined],
  ['Локальная копия потокового видео повреждена.', {}, { resource: async () => ({ uri: 'file:///x', bytes: 999 }) }],
])('a finished streaming video: "%s"', async (text, changes, videos) => {
  const stored = messageOf('1', { attachment: video, mediaV2: card });
  await storeChat(undefined, undefined, [stored]);
  provideStreamingVideos(() => videos);
  const loading = loadLocalChatMediaV2(peer, { ...stored, ...changes });
  if (text) await expect(loading).rejects.toThrow(text);
  else
    expect(await loading).toEqual({
      uri: `file:///send/${stored.id}`,
      bytes: 1000,
      name: 'Море.mp4',
      mime: 'video/mp4',
    });
});

test('a contact who is paired anew meanwhile ends the reading', async () => {
  await storeChat(undefined, undefined, [messageOf('1')]);
  const pair = { active: true, cleaned: true };
  await setPairState(device.identity.publicKey, peer, { ...pair, epoch: '1' });
  const loading = loadLocalChatMessages(peer);
  await setPairState(device.identity.publicKey, peer, { ...pair, epoch: '2' });
  await expect(loading).rejects.toThrow('Профиль или контакт изменился. Откройте переписку снова.');
});
