import { expect, onTestFinished, test, vi } from 'vitest';
import { withFailingWrite } from '@/core/crypto/profile/device.fixture';
import { temporaryDirectoryBytes } from '@/core/storage/cache/temporary-cache';
import { attachmentBlobs } from '@/core/storage/media/blob-store';
import type { GroupMessage } from '@/model/messages/message-records';
import { files } from '@/platform/files';
import type { GroupConversation } from '../conversation/group-conversation';
import { deleteLocal } from '../deletion/delete-locally';
import { groupOf, newGroupChat, newHub, newPerson, refusal } from '../groups.fixture';
import { mediaPrefix } from '../sending/blob-space';
import { PART } from '../video/encoder.fixture';
import { newGroupFile, serveFiles } from './files.fixture';
import { fetchRemoteMedia } from './media-fetch';

const boris = newPerson('Boris');
const ACK = '/api/groups/history/ack';
const STATUS = '/api/groups/history/files/status';

/** Anna's chat, into which Boris has sent a file of two parts. */
async function start(more: Partial<GroupMessage> = {}) {
  const anna = newPerson('Anna');
  const group = groupOf([anna, boris, newPerson('Clara')]);
  const opened = await newGroupChat(anna, group, { cancelInactiveMedia: true });
  const { chat, server, hub } = opened;
  hub.groupFileReadBatch = true;
  const file = await newGroupFile(chat, 1, boris, 2, PART + 5);
  file.message = { ...file.message, ...more };
  const served = serveFiles(server, [file]);
  await chat.commit([file.message]);
  return { ...opened, group, file, served };
}

const shown = (chat: GroupConversation) => chat.messages[0]!;

/** In how many milliseconds the chat wants to fetch its next file. */
function pauseOf({ hub, incomingFiles }: GroupConversation): number {
  const ask = vi.spyOn(hub.pendingMedia, 'set').mockReturnValue();
  incomingFiles.startPendingMedia();
  const at = ask.mock.lastCall?.[1] ?? Number.POSITIVE_INFINITY;
  ask.mockRestore();
  return at - performance.now();
}

function stopClock(): void {
  vi.useFakeTimers({ toFake: ['Date', 'performance'] });
  onTestFinished(() => void vi.useRealTimers());
}

/** `toEqual` takes a second for them. */
function requireSame(bytes: Uint8Array, expected: Uint8Array): void {
  expect(Buffer.compare(bytes, expected)).toBe(0);
}

/** What the device keeps of files, sealed or ready to be opened. */
async function kept(chat: GroupConversation): Promise<number> {
  const parts = await attachmentBlobs.keys(chat.blobPrefix);
  return parts.length + (await temporaryDirectoryBytes(`${files.documents}rivu-local-media-v1/${chat.publicKey}/`));
}

test('a file is fetched and confirmed, and opens without the server from then on', async () => {
  const { chat, group, server, file, served } = await start();
  chat.incomingFiles.startPendingMedia();
  await vi.waitFor(() => expect(server.sent(ACK)).toHaveLength(1));
  expect(server.sent(ACK)).toEqual([
    { items: [{ groupId: group.id, sender: boris.publicKey, id: file.message.remote!.wireId }] },
  ]);
  expect(shown(chat)).not.toHaveProperty('mediaDownload');
  expect(shown(chat)).toMatchObject({ deliveryReceiptSent: true });
  expect(served.reads).toEqual([[0, 1]]);
  requireSame((await chat.attachmentData(shown(chat))).bytes, file.bytes);
  expect(served.reads).toHaveLength(1);
});

test('the files of a chat come in its order', async () => {
  const { chat, server, file } = await start();
  const files = [file, await newGroupFile(chat, 2, boris, 2, 5), await newGroupFile(chat, 3, boris, 2, 5)];
  serveFiles(server, files);
  await chat.commit(files.map(({ message }) => message));
  chat.incomingFiles.startPendingMedia();
  await vi.waitFor(() => expect(server.sent(ACK)).toHaveLength(3));
  const fetched = server.sent(ACK).map(body => (body as { items: [{ id: string }] }).items[0].id);
  expect(fetched).toEqual(files.map(({ message }) => message.remote!.wireId));
});

test('what is there of a file that is still being uploaded is fetched ahead, and not again', async () => {
  const { chat, file, served } = await start();
  stopClock();
  const { wireId } = file.message.remote!;
  const delays: number[] = [];
  for (const uploaded of [[], [1], [1], [1], [1], [1]]) {
    served.uploaded[wireId] = uploaded;
    await chat.incomingFiles.finishPendingMedia(shown(chat));
    delays.push(pauseOf(chat));
  }
  expect(delays).toEqual([2000, 2000, 4000, 8000, 15_000, 15_000]);
  expect([served.reads, shown(chat).mediaDownload]).toEqual([[[1]], 'pending']);
  await expect(chat.attachmentData(shown(chat))).rejects.toThrow('Файл ещё загружается.');
  served.uploaded[wireId] = undefined;
  await chat.incomingFiles.finishPendingMedia(shown(chat));
  expect([served.reads, shown(chat).mediaDownload]).toEqual([[[1], [0]], undefined]);
});

test('after a failure it is tried again later and later, and only by the user when the file is gone', async () => {
  const { chat, server } = await start();
  stopClock();
  const answer = server.answers[STATUS]!;
  const fail = async (status: number) => {
    server.answers[STATUS] = () => {
      throw refusal(status);
    };
    await chat.incomingFiles.finishPendingMedia(shown(chat));
    expect(shown(chat).mediaDownload).toBe('failed');
    return pauseOf(chat);
  };
  expect([await fail(500), await fail(500)]).toEqual([15_000, 30_000]);
  expect(chat.incomingFiles.isGone(shown(chat))).toBe(false);
  expect(await fail(410)).toBe(Number.POSITIVE_INFINITY);
  expect(chat.incomingFiles.isGone(shown(chat))).toBe(true);
  chat.incomingFiles.startPendingMedia();
  server.answers[STATUS] = answer;
  await chat.incomingFiles.retryIncomingAttachment(shown(chat).id);
  await vi.waitFor(() => expect(shown(chat)).not.toHaveProperty('mediaDownload'));
});

test('an app that leaves the screen breaks the fetching off, which is no failure', async () => {
  const { chat, hub, served } = await start();
  let isOnScreen = true;
  hub.hooks.canPollMedia = () => isOnScreen;
  served.before = async () => {
    isOnScreen = false;
    hub.pausePendingMedia();
  };
  await chat.incomingFiles.finishPendingMedia(shown(chat));
  expect([served.reads.length, shown(chat).mediaDownload]).toEqual([1, 'pending']);
  served.before = async () => {};
  isOnScreen = true;
  chat.incomingFiles.startPendingMedia();
  await vi.waitFor(() => expect(shown(chat)).not.toHaveProperty('mediaDownload'));
});

test('parts that an earlier run has stored need no server', async () => {
  const { chat, group, hub, server, file, served } = await start();
  await fetchRemoteMedia(chat, shown(chat));
  hub.close();
  const next = await newHub(server.client);
  server.answers[STATUS] = () => {
    throw refusal(500);
  };
  await next.initialize();
  const reopened = next.conversations.get(group.id)!;
  await vi.waitFor(() => expect(shown(reopened)).not.toHaveProperty('mediaDownload'));
  requireSame((await reopened.attachmentData(shown(reopened))).bytes, file.bytes);
  expect(served.reads).toHaveLength(1);
});

test.each<[what: string, leave: (chat: GroupConversation) => Promise<void>, failure: string]>([
  ['was deleted', chat => deleteLocal(chat, [shown(chat)]), 'Сообщение удалено.'],
  [
    'was removed from the device',
    chat => chat.removedFiles.removeLocalMedia([shown(chat)]),
    'Медиа удалены на этом устройстве.',
  ],
])('nothing is kept of a file that %s while it came', async (_, leave, failure) => {
  const { chat, served } = await start({ mediaDownload: undefined });
  served.before = async () => {
    served.before = async () => {};
    await leave(chat);
  };
  await expect(chat.attachmentData(shown(chat))).rejects.toThrow(failure);
  expect(await kept(chat)).toBe(0);
});

test('a file that is not the one of the message is not kept', async () => {
  const { chat, file } = await start({ mediaDownload: undefined });
  file.bytes[PART + 1]! ^= 1;
  await expect(chat.attachmentData(shown(chat))).rejects.toThrow('Контрольная сумма файла не совпадает.');
  expect(await kept(chat)).toBe(0);
  file.bytes[PART + 1]! ^= 1;
  requireSame((await chat.attachmentData(shown(chat))).bytes, file.bytes);
});

test.each([
  ['is opened when all of it is here', undefined],
  ['is not when a part is missing', 'Файл удалён с сервера'],
])('a file that has left the server %s', async (_, failure) => {
  const { chat, file, served } = await start({ mediaDownload: undefined });
  chat.hub.groupFileReadBatch = false;
  served.before = async parts => {
    if (failure && parts.includes(0)) throw refusal(500);
  };
  await fetchRemoteMedia(chat, shown(chat)).catch(() => {});
  await chat.commit([{ ...shown(chat), serverDeleted: true }]);
  const opened = chat.attachmentData(shown(chat));
  if (failure) await expect(opened).rejects.toThrow(failure);
  else requireSame((await opened).bytes, file.bytes);
});

test('a kill at any write leaves a file that comes in whole after the next start', async () => {
  for (let landed = 0, isOver = false; !isOver; landed++) {
    const { chat, group, hub, server, file } = await start();
    isOver =
      (await withFailingWrite(landed, 'killed', () => chat.incomingFiles.finishPendingMedia(shown(chat)))) <= landed;
    hub.close();
    const next = await newHub(server.client);
    await next.initialize();
    const reopened = next.conversations.get(group.id)!;
    await vi.waitFor(() => expect(shown(reopened)).not.toHaveProperty('mediaDownload'));
    requireSame((await reopened.attachmentData(shown(reopened))).bytes, file.bytes);
  }
});

test('a part that was damaged on the device is fetched again', async () => {
  const { chat, file, served } = await start();
  await fetchRemoteMedia(chat, shown(chat));
  await attachmentBlobs.set(`${mediaPrefix(chat, shown(chat))}part:1`, '{"kind":"rivu-local-media-plain"}');
  await chat.incomingFiles.finishPendingMedia(shown(chat));
  expect([shown(chat).mediaDownload, served.reads]).toEqual([undefined, [[0, 1], [1]]]);
  requireSame((await chat.attachmentData(shown(chat))).bytes, file.bytes);
});

test('a server that gives one part at a time is asked so from then on', async () => {
  const { chat, file, served } = await start({ mediaDownload: undefined });
  served.before = async parts => {
    if (parts.length > 1) throw refusal(406, 'FILE_PART_READ_BATCH_UNSUPPORTED');
  };
  requireSame((await chat.attachmentData(shown(chat))).bytes, file.bytes);
  expect([served.reads, chat.hub.groupFileReadBatch]).toEqual([[[0, 1], [0], [1]], false]);
});

test('readers of one file get bytes of their own', async () => {
  const { chat, file } = await start({ mediaDownload: undefined });
  const [one, other] = await Promise.all([1, 2].map(() => chat.attachmentData(shown(chat))));
  one!.bytes.fill(0);
  requireSame(other!.bytes, file.bytes);
});

test('a recording is fetched like a file, and played without the server from then on', async () => {
  const voice = { mime: 'audio/mp4', duration: 900, bytes: PART + 5 } as const;
  const { chat, file, served } = await start({ attachment: undefined, mediaDownload: undefined, voice });
  for (let round = 0; round < 2; round++) {
    const { base64, ...described } = await chat.voiceData(shown(chat));
    expect(described).toEqual(voice);
    requireSame(Buffer.from(base64, 'base64'), file.bytes);
  }
  expect(served.reads).toHaveLength(1);
});
