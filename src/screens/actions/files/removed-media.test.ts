/*
 * Checks the removal of media from a personal chat against stores in memory. The first test breaks
 * the removal off at ever later points and compares the removal mark with what can still be read.
 * The table then covers each reason to refuse, and the last test covers videos that a separate
 * streaming store holds. `fillChat` sets up two photos and a text, and `removed` reads back which
 * messages are marked.
 */
import { expect, test } from 'vitest';
import { loadAttachment, saveAttachment } from '@/core/storage/media/attachment-store';
import { attachmentBlobs } from '@/core/storage/media/blob-store';
import {
  device,
  emptyDeviceBeforeEach,
  fileOf,
  peer,
  switchedOffAfter,
} from '@/core/storage/media/media-device.fixture';
import { saveSocialLetter } from '@/model/letters/letter-store';
import { letter } from '@/model/letters/letters.fixture';
import {
  loadLocalChatMessages,
  personalHistoryKeys,
  provideStreamingVideos,
} from '@/model/messages/local/chat-loaders';
import { messageOf, storeChat } from '@/model/messages/local/stored-chat.fixture';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { removedPersonalMedia, removePersonalMedia } from './removed-media';

emptyDeviceBeforeEach();

const { attachment, bytes } = await fileOf(1000);
const [photo, other] = [messageOf('1', { attachment }), messageOf('2', { attachment })];
const text = messageOf('3');

async function fillChat() {
  await storeChat([], undefined, [photo, other, text]);
  for (const { id } of [photo, other]) await saveAttachment(device.identity, peer, id, attachment, bytes);
}
const removed = async () => [...(await removedPersonalMedia(peer, [photo, other, text], device.identity.publicKey))];

test('the files go from this device, wherever that breaks off, and the messages stay', async () => {
  for (let landed = 0, isDone = false; !isDone; landed++) {
    // The hook that empties the device runs once for a test, not for a round of this loop, so each
    // round clears both stores itself.
    keyValueStore.entries.clear();
    device.blobs.clear();
    await fillChat();
    // The photo is named twice on purpose: requests are counted by distinct key, so 1 file found
    // matches 1 requested. Counting both would fail as a lost file.
    isDone = await switchedOffAfter(landed, () => removePersonalMedia(peer, [photo, photo]));
    const isMarked = (await removed()).length > 0;
    const isReadable = await loadAttachment(device.identity, peer, 'me', photo.id, attachment).then(
      () => true,
      () => false,
    );
    // The mark is written before anything is deleted. Broken off before it, the photo is whole;
    // broken off after it, the photo can't be read, even if its bytes still lie there.
    expect(isReadable).toBe(!isMarked);
  }
  expect(await removed()).toEqual([`me:${photo.id}`]);
  expect((await attachmentBlobs.keys()).every(key => key.includes(other.id))).toBe(true);
  expect((await loadLocalChatMessages(peer)).length).toBe(3);
});

const outgoing = (kind: string) => `${personalHistoryKeys(device.identity.publicKey, peer)[2]}:${kind}:${other.id}`;

// In each row the message that stands in the way comes second, after a photo that could go. Were
// the checks made file by file during removal, that first photo would already be marked.
test.each<[what: string, before: () => Promise<void>, files: (typeof photo)[], failure: string]>([
  ['a message without a file', async () => {}, [photo, text], 'Файл больше недоступен. Обновите список.'],
  [
    'an envelope',
    () => saveSocialLetter(device.identity, letter('2')),
    [photo, other],
    'Медиа этого конверта удаляются в разделе «Вместе».',
  ],
  [
    'a file that still waits to be sent',
    () => keyValueStore.setItem(outgoing('outbox'), 'packet'),
    [photo, other],
    'Дождитесь завершения отправки файла.',
  ],
  [
    'a video that is still being sent',
    () => keyValueStore.setItem(outgoing('media-v2-outgoing'), '{}'),
    [photo, other],
    'Дождитесь завершения отправки файла.',
  ],
])('%s among them: nothing is removed', async (_, before, files, failure) => {
  await fillChat();
  await before();
  await expect(removePersonalMedia(peer, files)).rejects.toThrow(failure);
  expect(await removed()).toEqual([]);
});

test('a streamed video goes from where it lies', async () => {
  const gone: string[] = [];
  // Stands in for the streaming store and notes its calls. The provider outlives the test, so it
  // is taken away again at the end.
  provideStreamingVideos(() => ({ removeTransfer: async (id, direction) => void gone.push(`${direction} ${id}`) }));
  const video = { ...attachment, name: 'sea.mp4', mime: 'video/mp4', kind: 'video', delivery: { v: 1 } } as const;
  const { digest } = video;
  // 900 ms cut into segments of 500 ms make 2, the last one 400 ms long.
  const facts = { sourceBytes: 5000, durationMs: 900, segmentDurationMs: 500, actualBytes: 1000, actualSegments: 2 };
  const mediaV2 = { v: 2, state: 'final', digest, ...facts } as const;
  // With the state `final`, the outgoing record stored below under this message's id isn't looked
  // up, so it doesn't hold the removal back.
  const sent = messageOf('2', { attachment: video, mediaV2 });
  const received = messageOf('4', { from: 'peer', attachment: video, mediaV2 });
  await storeChat([], undefined, [sent, received]);
  // What an app leaves that is killed right after the video was sent.
  await keyValueStore.setItem(outgoing('media-v2-outgoing'), '{}');
  await removePersonalMedia(peer, [sent, received]);
  expect(gone).toEqual([`send ${sent.id}`, `receive ${received.id}`]);
  provideStreamingVideos(() => undefined);
});
