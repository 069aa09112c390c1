/*
 * Sends photos from a chat to a simulated server on a simulated device, and checks which parts
 * arrive, which keys stay in storage, in what order requests come and what progress is reported. A
 * test steers events through the server's `before` hook, which gets the name of a call ahead of it
 * and can hold it back or fail it. The fourth argument of `sendAttachment` is a callback with the
 * message id, used to step in while a photo is still leaving. A restart is a closed chat and a
 * second one on the same server, with the device's storage kept in between.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { copyOfDevice, device, resetDevice, withFailingWrite } from '@/core/crypto/profile/device.fixture';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { FILE_PART_BYTES } from '@/core/formats/attachment-limits';
import { removeAttachment } from '@/core/storage/media/attachment-store';
import type { ChatMessage } from '@/model/messages/message-records';
import { ServerRequestError } from '@/net/api/client/request-errors';
import { BATCHES, eventually, newFile, newFileServer, partOf, startChat } from '../../../media/file.fixture';
import { observeReelSendProgress } from '../../../media/transfer/send-progress';
import { idOf } from '../../conversation/conversation.fixture';
import { receivePacket } from '../../reception/receive-packet';

beforeEach(async () => {
  resetDevice();
  await nativeProfile.initialize();
});

/** What is stored of the files of messages, by the end of its keys. */
const storedParts = () =>
  [...device.blobs].filter(([, text]) => text !== null).map(([key]) => key.split(':').slice(-2).join(' '));

test.each(['killed', 'one failure'] as const)(
  'a photo goes on where it was cut, whichever write is the last, and each part has the same bytes (%s)',
  async kind => {
    // One byte more than two full parts makes a third part of a single byte, so an uneven end is
    // covered as well.
    const file = await newFile('a.jpg', 2 * FILE_PART_BYTES + 1);
    const phone = copyOfDevice();
    // The cut moves one write further in each round. The bound is the number of writes that the
    // latest round reported, so with 5 writes there are six rounds, 0 to 5, and a sender that
    // writes more often gets more rounds without a change here.
    for (let landed = 0, writes = 0; landed <= writes; landed++) {
      // Each round begins from the same copy of the device, so that nothing stored by an earlier
      // round can help a later one.
      resetDevice(phone);
      const server = newFileServer();
      const before = await startChat(server);
      const saved = vi.fn();
      writes = await withFailingWrite(landed, kind, () => before.chat.sendAttachment(file.meta, file.bytes, {}, saved));
      before.chat.close();
      // After a single failed write the app still runs and has to clean up: if the message was
      // never stored, no part may stay. A killed app can't do that, so nothing is asked of it
      // here.
      if (kind === 'one failure' && !saved.mock.calls.length) expect(storedParts()).toEqual([]);

      const { chat, shown, identity } = await startChat(server);
      // Once the callback has run, the message has to survive the restart. Without the callback
      // the list may be empty, and then the loop below has nothing to check.
      if (saved.mock.calls.length) expect(shown.messages).toHaveLength(1);
      for (const { id } of shown.messages) {
        await chat.retry(id);
        expect(server.partsOf(identity.publicKey, id)).toEqual([0, 1, 2].map(index => partOf(file, index)));
        // The file lies here once.
        expect(storedParts().sort()).toEqual([0, 1, 2].map(index => `part ${index}`));
      }
      expect(shown.messages.filter(({ status }) => status !== 'queued')).toEqual([]);
      chat.close();
    }
  },
);

// Three full parts go out in pairs under the plain BATCHES. A `maxParts` of 4 for the binary batch
// makes the sender fall back to JSON batches, and the same change to `filePartBatch` alone turns
// both kinds of batch off, so that each part goes by itself.
test.each([
  [BATCHES, ['bytes 0,1', 'bytes 2']],
  [{ ...BATCHES, filePartBinaryBatch: { ...BATCHES.filePartBinaryBatch, maxParts: 4 } }, ['json 0,1', 'json 2']],
  [{ ...BATCHES, filePartBatch: { ...BATCHES.filePartBatch, maxParts: 4 } }, ['part 0', 'part 1', 'part 2']],
])('to a server that offers %j it sends what that takes', async (offers, expected) => {
  const server = newFileServer();
  server.offers = offers;
  const { chat } = await startChat(server);
  const { meta, bytes } = await newFile('a.jpg', 3 * FILE_PART_BYTES);
  await chat.sendAttachment(meta, bytes);
  expect(server.calls).toEqual(['start', ...expected, 'envelope']);
});

test('progress is what the server has, from the first attempt to the last', async () => {
  const server = newFileServer();
  // Five parts leave as 0,1 then 2,3 then 4, so the failure hits the last request when the server
  // has four of five parts, which is 80 percent.
  server.before = async call => {
    if (call === 'bytes 4') throw new ServerRequestError('Busy', 503);
  };
  const { chat, shown } = await startChat(server);
  const { meta, bytes } = await newFile('a.jpg', 5 * FILE_PART_BYTES);
  const steps: string[] = [];
  // Passed as the callback of `sendAttachment`, because the message id that the observer needs is
  // not known earlier.
  const follow = (id: string) =>
    observeReelSendProgress(chat, id, ({ phase, percent }) => steps.push(`${phase} ${percent}`));
  await expect(chat.sendAttachment(meta, bytes, {}, follow)).rejects.toThrow('Busy');
  const [failed] = shown.messages;
  expect(chat.outgoingError(failed!.id)).toBe('Busy');
  // `splice(0)` empties the list while it is compared, so the check after the retry sees the steps
  // of the second attempt alone.
  expect(steps.splice(0)).toEqual(['preparing 0', 'uploading 0', 'uploading 40', 'uploading 80', 'failed 80']);

  server.before = async () => {};
  server.calls = [];
  await chat.retry(failed!.id);
  // The server has kept parts 0 to 3, so the retry uploads part 4 and nothing else.
  expect(server.calls).toEqual(['start', 'announce', 'bytes 4', 'envelope']);
  // With all five parts uploaded the figure stops at 99. The 100 comes only with 'complete', after
  // the envelope.
  expect(steps).toEqual(['preparing 0', 'uploading 80', 'uploading 99', 'publishing 99', 'complete 100']);
});

test('a photo that a lost phone was cut off from sending is whole in the end', async () => {
  const server = newFileServer();
  const { chat, shown, identity } = await startChat(server);
  const file = await newFile('a.jpg', 2 * FILE_PART_BYTES + 1);
  // Runs once the message has its id, and makes the server hold a file under that id whose header
  // this device did not seal and of which no part has come.
  const startOnLostPhone = (id: string) => {
    server.files.set(id, { header: 'sealed there', count: 3, parts: new Map(), isTaken: false });
  };
  await chat.sendAttachment(file.meta, file.bytes, {}, startOnLostPhone);
  const [{ id, status }] = shown.messages as [ChatMessage];
  expect(server.partsOf(identity.publicKey, id)).toEqual([0, 1, 2].map(index => partOf(file, index)));
  expect(status).toBe('queued');
});

test('a photo that the friend deletes halfway on one device is whole for the others, also after a restart', async () => {
  const server = newFileServer();
  const { chat, identity, shown } = await startChat(server);
  const file = await newFile('a.jpg', 4 * FILE_PART_BYTES);
  const confirm = () =>
    receivePacket(chat, server.friend.packet(identity.publicKey, 'receipt', { messageId: shown.messages[0]!.id }));
  // The friend's receipt comes in just before the second pair is sent, and then that request
  // fails. The message is thus confirmed although the server lacks parts, and the retry after the
  // restart must still bring all four.
  server.before = async call => {
    if (call !== 'bytes 2,3') return;
    await confirm();
    throw new Error('No network');
  };
  await expect(chat.sendAttachment(file.meta, file.bytes)).rejects.toThrow('No network');
  chat.close();

  server.before = async () => {};
  const next = await startChat(server);
  const [{ id }] = next.shown.messages as [ChatMessage];
  await next.chat.retry(id);
  expect(server.partsOf(identity.publicKey, id)).toEqual([0, 1, 2, 3].map(index => partOf(file, index)));
});

test('a photo that can not leave holds back no other, and one that was refused for good waits for the user', async () => {
  const server = newFileServer();
  const { chat, shown } = await startChat(server);
  const [one, two, three] = await Promise.all(['a', 'b', 'c'].map(name => newFile(name, 10)));
  let losing: Promise<void> | undefined;
  const lose = (id: string) => {
    losing = removeAttachment(chat.identity, chat.peer, 'me', id);
  };
  // The hook replaces itself at once, so only the first call is held and refused. It waits until
  // the file of the second photo is gone, because otherwise that photo could be sent before its
  // bytes are removed.
  server.before = async () => {
    server.before = async () => {};
    await eventually(() => expect(losing).toBeDefined());
    await losing;
    throw new ServerRequestError('Taken back', 410);
  };
  const sent = await Promise.allSettled([
    chat.sendAttachment(one!.meta, one!.bytes),
    chat.sendAttachment(two!.meta, two!.bytes, {}, lose),
    chat.sendAttachment(three!.meta, three!.bytes),
  ]);
  // A fulfilled send gives `false` here, since the comparison with 'rejected' ends the expression.
  expect(sent.map(end => end.status === 'rejected' && end.reason.message)).toEqual([
    'Taken back',
    'Файл отсутствует на этом устройстве.',
    false,
  ]);

  const refused = shown.messages[0]!;
  // One day ahead, so that no waiting time between attempts can be the reason why the first photo
  // stays put. Only the second one is tried again by the flush.
  const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 86_400_000);
  chat.outbox.flushOutbox();
  expect(shown.messages.map(({ id }) => chat.outgoingSending(id))).toEqual([false, true, false]);
  clock.mockRestore();
  await chat.retry(refused.id);
  expect(shown.messages.map(({ status }) => status)).toEqual(['queued', 'pending', 'queued']);
});

test('the next photo is shown to the peer while the first one uploads, four parts at a time', async () => {
  const server = newFileServer();
  const { chat, shown } = await startChat(server);
  // Replaced inside the promise, whose executor runs at once, so `release` opens the gate by the
  // time it is called.
  let release = () => {};
  const held = new Promise<void>(resolve => {
    release = resolve;
  });
  server.before = async call => {
    if (call.startsWith('bytes')) await held;
  };
  const files = await Promise.all(['a', 'b'].map(name => newFile(name, 7 * FILE_PART_BYTES)));
  const sent = files.map(({ meta, bytes }) => chat.sendAttachment(meta, bytes));
  await eventually(() => expect(server.calls.filter(call => call === 'announce')).toHaveLength(2));
  // Gives further uploads time to show up. Without the pause the next check could pass merely
  // because it came too early.
  await new Promise(resolve => setTimeout(resolve, 50));
  // Two requests with two parts each are under way, both for the first photo: one for the second
  // photo would show up as another 'bytes 0,1'.
  expect(server.calls.filter(call => call.startsWith('bytes'))).toEqual(['bytes 0,1', 'bytes 2,3']);
  expect(storedParts().filter(key => key.startsWith('wire'))).toHaveLength(4);
  release();
  await Promise.all(sent);
  expect(shown.messages.map(({ status }) => status)).toEqual(['queued', 'queued']);
});

test('nothing stays of a status that was deleted while it left, and it does not come again', async () => {
  const server = newFileServer();
  const { chat, shown } = await startChat(server);
  const { meta, bytes } = await newFile('a.jpg', 10);
  const createdAt = Date.now();
  const statusStory = { id: idOf(7), createdAt, expiresAt: createdAt + 86_400_000 };
  let deleting: Promise<void> | undefined;
  // Deletes the status from within its own sending, right after its message was stored. The
  // sending must then end without an error.
  await chat.sendAttachment(meta, bytes, { statusStory }, () => {
    deleting = chat.publications.deleteStory(statusStory);
  });
  await deleting;
  // Emptied so that the last check proves that the second attempt with the same status doesn't
  // even ask the server.
  server.calls = [];
  await chat.sendAttachment(meta, bytes, { statusStory });
  expect([shown.messages, storedParts(), server.calls]).toEqual([[], [], []]);
});
