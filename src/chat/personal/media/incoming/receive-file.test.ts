import { beforeEach, expect, test, vi } from 'vitest';
import { copyOfDevice, device, resetDevice, withFailingWrite } from '@/core/crypto/profile/device.fixture';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { FILE_PART_BYTES } from '@/core/formats/attachment-limits';
import type { LoadedAttachment } from '@/core/storage/media/attachment-store';
import { mediaRemovedKey } from '@/core/storage/media/personal-media-guards';
import { readMediaReceiveProgress } from '@/core/storage/media/receive-progress';
import { ServerRequestError } from '@/net/api/client/request-errors';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { eventually, newFile, newFileServer, startChat } from '../../../media/file.fixture';
import { idOf } from '../../conversation/conversation.fixture';
import { receivePacket } from '../../reception/receive-packet';

beforeEach(async () => {
  vi.useRealTimers();
  resetDevice();
  await nativeProfile.initialize();
});

type Started = Awaited<ReturnType<typeof startChat>>;

const storedParts = () => [...device.blobs].filter(([, text]) => text !== null).map(([key]) => key);

async function expectWhole({ chat, shown }: Started, id: string, { bytes }: LoadedAttachment): Promise<void> {
  const card = shown.messages.find(message => message.id === id)!;
  expect(card.mediaDownload).toBeUndefined();
  expect(Buffer.compare((await chat.attachmentData(card)).bytes, bytes)).toBe(0);
}

test.each(['killed', 'one failure'] as const)(
  'a file is here whole before anybody hears of it, whichever write is the last (%s)',
  async kind => {
    const file = await newFile('a.jpg', 2 * FILE_PART_BYTES + 1);
    const phone = copyOfDevice();
    for (let landed = 0, writes = 0; landed <= writes; landed++) {
      resetDevice(phone);
      const server = newFileServer();
      const before = await startChat(server);
      const packet = server.upload(before.identity.publicKey, idOf(1), file);
      writes = await withFailingWrite(landed, kind, async () => {
        await receivePacket(before.chat, packet);
        await eventually(() => expect(before.chat.incomingFiles.fetching).toBe(0));
      });
      before.chat.close();
      const isTaken = server.files.get(idOf(1))!.isTaken;

      const after = await startChat(server);
      if (isTaken) await expectWhole(after, idOf(1), file);
      else {
        // The server still has the packet, and it comes again.
        await receivePacket(after.chat, packet);
        await eventually(() => expect(after.shown.messages[0]!.mediaDownload).toBeUndefined());
        await expectWhole(after, idOf(1), file);
      }
      expect(after.shown.messages).toHaveLength(1);
      after.chat.close();
    }
  },
);

test('a file is shown at once, and comes while its sender still uploads it', async () => {
  const server = newFileServer();
  const started = await startChat(server);
  const { chat, shown, identity } = started;
  const file = await newFile('a.jpg', 4 * FILE_PART_BYTES);
  const me = identity.publicKey;
  const packet = server.upload(me, idOf(1), file, [0, 2]);
  expect(await receivePacket(chat, packet)).toBe(false);
  expect(shown.messages).toMatchObject([{ text: 'Фото', mediaDownload: 'pending' }]);
  const progress = () => readMediaReceiveProgress(chat, { from: 'peer', id: idOf(1) });
  await eventually(() => expect(progress()).toMatchObject({ phase: 'receiving', percent: 50 }));
  await expect(chat.attachmentData(shown.messages[0]!)).rejects.toThrow('Файл ещё загружается.');

  // The packet comes again with every look into the inbox.
  expect(await receivePacket(chat, packet)).toBe(false);
  server.upload(me, idOf(1), file, [1, 3]);
  await eventually(() => expect(server.files.get(idOf(1))!.isTaken).toBe(true));
  await expectWhole(started, idOf(1), file);
  expect(progress()).toMatchObject({ phase: 'complete', percent: 100 });
  expect(
    server.calls
      .filter(call => call.startsWith('read'))
      .join(' ')
      .match(/\d/g)!
      .sort(),
  ).toEqual([...'0123']);
  expect(await receivePacket(chat, packet)).toBe(true);
  await expect(receivePacket(chat, { ...packet, time: packet.time + 1 })).rejects.toThrow(
    'Описание файла не совпадает.',
  );
});

test.each(['status', 'read 2,3'])('whoever opens a file that is on its way hears so (at “%s”)', async held => {
  const server = newFileServer();
  const started = await startChat(server);
  const { chat, shown, identity } = started;
  const file = await newFile('a.jpg', 4 * FILE_PART_BYTES);
  let goOn = () => {};
  const isOpened = new Promise<void>(resolve => {
    goOn = resolve;
  });
  server.before = async call => {
    if (call === held) await isOpened;
  };
  await receivePacket(chat, server.upload(identity.publicKey, idOf(1), file));
  await eventually(() => expect(server.calls).toContain(held));
  await expect(chat.attachmentData(shown.messages[0]!)).rejects.toThrow('Файл ещё загружается.');
  goOn();
  await eventually(() => expectWhole(started, idOf(1), file));
});

test('a file from a clock far ahead comes as well', async () => {
  const server = newFileServer();
  const started = await startChat(server);
  const file = await newFile('a.jpg', 2 * FILE_PART_BYTES);
  const me = started.identity.publicKey;
  const packet = { ...server.upload(me, idOf(1), file, [0]), time: Date.now() + 1e9 };
  for (let look = 0; look < 2; look++) expect(await receivePacket(started.chat, packet)).toBe(false);
  server.upload(me, idOf(1), file, [1]);
  await eventually(() => expectWhole(started, idOf(1), file));
});

test('files of others need not wait for those that somebody uploads slowly', async () => {
  const [slow, quick] = [newFileServer(), newFileServer()];
  const slowChat = await startChat(slow);
  const quickChat = await startChat(quick);
  const me = slowChat.identity.publicKey;
  const file = await newFile('a.jpg', 2 * FILE_PART_BYTES);
  for (const id of [idOf(1), idOf(2)]) await receivePacket(slowChat.chat, slow.upload(me, id, file, [0]));
  const reads = () => slow.calls.filter(call => call.startsWith('read'));
  await eventually(() => expect(reads()).toEqual(['read 0', 'read 0']));
  await receivePacket(quickChat.chat, quick.upload(me, idOf(3), file));
  await eventually(() => expectWhole(quickChat, idOf(3), file));
  expect(slowChat.shown.messages).toMatchObject([{ mediaDownload: 'pending' }, { mediaDownload: 'pending' }]);
  for (const id of [idOf(1), idOf(2)]) slow.upload(me, id, file);
  for (const id of [idOf(1), idOf(2)]) await eventually(() => expectWhole(slowChat, id, file));
  expect(reads()).toEqual(['read 0', 'read 0', 'read 1', 'read 1']);
});

test('a sender who stops uploading does not keep the place of others', async () => {
  const server = newFileServer();
  const started = await startChat(server);
  const { chat, shown, identity } = started;
  const me = identity.publicKey;
  const files = await Promise.all(['a', 'b', 'c'].map(name => newFile(name, 2 * FILE_PART_BYTES)));
  vi.useFakeTimers();
  for (const [place, file] of files.entries()) {
    await receivePacket(chat, server.upload(me, idOf(place), file, place === 2 ? undefined : [0]));
  }
  const expectStates = (...states: unknown[]) =>
    eventually(async () => {
      await vi.advanceTimersByTimeAsync(500);
      chat.incomingFiles.resumePendingAttachments();
      expect(shown.messages.map(({ mediaDownload }) => mediaDownload)).toEqual(states);
    });
  // Nothing has failed: the first two are still on their way.
  await expectStates('pending', 'pending', undefined);
  for (const place of [0, 1]) server.upload(me, idOf(place), files[place]!);
  await expectStates(undefined, undefined, undefined);
});

test.each([
  ['the file is gone', 'by the user', new ServerRequestError('Gone', 410)],
  ['the file has expired', 'by the user', new ServerRequestError('Gone', 404)],
  ['the server is busy', 'by itself', new ServerRequestError('Busy', 503)],
  ['the disk is full', 'by the user', new Error('No space left on device')],
  ['it is another file', 'by the user', new Error('Контрольная сумма файла не совпадает.')],
])('when %s the message says so, and is tried again %s', async (_what, how, failure) => {
  const server = newFileServer();
  const started = await startChat(server);
  const { chat, shown, identity } = started;
  const file = await newFile('a.jpg', 4 * FILE_PART_BYTES);
  const packet = server.upload(identity.publicKey, idOf(1), file);
  server.before = async call => {
    if (call !== 'read 2,3') return;
    await eventually(() => expect(storedParts().length).toBeGreaterThan(1));
    throw failure;
  };
  await receivePacket(chat, packet);
  await eventually(() => expect(shown.messages[0]?.mediaDownload).toBe('failed'));
  expect(shown.errors).toEqual(failure.message.startsWith('No space') ? [failure.message] : []);
  expect(storedParts().length > 0).toBe(failure instanceof ServerRequestError);
  await eventually(() => expect(chat.incomingFiles.isGone(shown.messages[0]!)).toBe(failure.message === 'Gone'));

  server.before = async () => {};
  const now = performance.now();
  const clock = vi.spyOn(performance, 'now').mockReturnValue(now + 16_000);
  // What is gone needn't come again.
  expect(await receivePacket(chat, packet)).toBe(failure.message === 'Gone');
  expect(chat.incomingFiles.fetching).toBe(how === 'by itself' ? 1 : 0);
  clock.mockRestore();
  await chat.incomingFiles.retryIncomingAttachment(idOf(1));
  await eventually(() => expect(server.files.get(idOf(1))!.isTaken).toBe(true));
  await expectWhole(started, idOf(1), file);
});

test('the next start asks for a file that is gone, and shows nothing of that', async () => {
  const server = newFileServer();
  const before = await startChat(server);
  const file = await newFile('a.jpg', 4 * FILE_PART_BYTES);
  const packet = server.upload(before.identity.publicKey, idOf(1), file);
  server.before = async () => {
    throw new ServerRequestError('Gone', 404);
  };
  await receivePacket(before.chat, packet);
  await eventually(() => expect(before.shown.messages[0]?.mediaDownload).toBe('failed'));
  before.chat.close();

  const { chat, shown } = await startChat(server);
  const written = vi.fn();
  keyValueStore.beforeWrite = written;
  chat.incomingFiles.resumePendingAttachments();
  await eventually(() => expect(chat.incomingFiles.isGone(shown.messages[0]!)).toBe(true));
  delete keyValueStore.beforeWrite;
  expect(written).not.toHaveBeenCalled();
});

test('a file comes by itself when the disk was so full that its message could not say what happened', async () => {
  const server = newFileServer();
  const started = await startChat(server);
  const { chat, identity } = started;
  const file = await newFile('a.jpg', 4 * FILE_PART_BYTES);
  const packet = server.upload(identity.publicKey, idOf(1), file);
  server.before = async call => {
    if (!call.startsWith('read')) return;
    keyValueStore.beforeWrite = () => {
      throw new Error('No space left on device');
    };
    throw new Error('No space left on device');
  };
  await receivePacket(chat, packet);
  await eventually(() => expect(chat.incomingFiles.fetching).toBe(0));
  delete keyValueStore.beforeWrite;
  server.before = async () => {};
  const clock = vi.spyOn(performance, 'now').mockReturnValue(performance.now() + 16_000);
  await receivePacket(chat, packet);
  clock.mockRestore();
  await eventually(() => expectWhole(started, idOf(1), file));
});

test('a file that the user removes while it comes is not fetched again', async () => {
  const server = newFileServer();
  const { chat, shown, identity } = await startChat(server);
  const packet = server.upload(identity.publicKey, idOf(1), await newFile('a.jpg', 4 * FILE_PART_BYTES));
  server.before = async call => {
    if (call !== 'read 2,3') return;
    await keyValueStore.setItem(mediaRemovedKey(identity.publicKey, chat.peer, { from: 'peer', id: idOf(1) }), 'mark');
  };
  await receivePacket(chat, packet);
  await eventually(() => expect(shown.messages[0]?.mediaDownload).toBe('failed'));
  const calls = server.calls.length;
  chat.incomingFiles.goOn();
  await eventually(() => expect(server.files.get(idOf(1))!.isTaken).toBe(true));
  expect([shown.messages[0]!.mediaDownload, server.calls.slice(calls)]).toEqual([undefined, ['envelope', 'ack']]);
  await expect(chat.attachmentData(shown.messages[0]!)).rejects.toThrow('Файл удалён на этом устройстве.');
});

test('a file that was deleted while it came leaves nothing behind', async () => {
  const server = newFileServer();
  const { chat, shown, identity } = await startChat(server);
  const file = await newFile('a.jpg', 4 * FILE_PART_BYTES);
  const packet = server.upload(identity.publicKey, idOf(1), file);
  let deleting: Promise<void> | undefined;
  server.before = async call => {
    if (call !== 'read 2,3') return;
    deleting = chat.deleteMessages(shown.messages);
    await deleting;
  };
  await receivePacket(chat, packet);
  await eventually(() => expect(deleting).toBeDefined());
  await eventually(() => expect(chat.incomingFiles.fetching).toBe(0));
  expect([shown.messages, storedParts()]).toEqual([[], []]);
  expect(await receivePacket(chat, packet)).toBe(true);
});
