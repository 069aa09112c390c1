/*
 * Tests how messages of the secure protocol enter a chat, from the registered endpoint down to the
 * stored history, files and receipts. Each test starts a chat against a server in memory, hands it
 * packets through `receive`, and looks at the messages, at the requests for file parts and at the
 * receipts that reached the server. A mocked relay decides whether a part arrives, is refused or
 * fails with the connection, and most of the expectations depend on that difference. Files are
 * fetched in the background, so the tests poll with vi.waitFor, and wait a fixed time where
 * something must not happen.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { digestFile } from '@/core/crypto/codecs';
import { encryptLocal } from '@/core/crypto/local-sealing';
import { device, resetDevice } from '@/core/crypto/profile/device.fixture';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { FILE_PART_BYTES } from '@/core/formats/attachment-limits';
import { createSecureMedia, sealSecureMediaPart } from '@/core/formats/secure-media';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { loadAttachment } from '@/core/storage/media/attachment-store';
import { attachmentBlobs } from '@/core/storage/media/blob-store';
import { mediaRemovedKey } from '@/core/storage/media/personal-media-guards';
import { loadVoice } from '@/core/storage/media/voice-store';
import type { ChatMessage } from '@/model/messages/message-records';
import { provideNativeModule } from '@/native/find-module.memory';
import { ServerRequestError } from '@/net/api/client/request-errors';
import { files } from '@/platform/files.memory';
import { randomBytes } from '@/platform/random';
import { secureChatEndpoint } from '@/secure/protocol/chat/endpoints';
import { SecureChatRejectedError, type SecureReceivedMessage } from '@/secure/protocol/chat/received-message';
import { clearChat } from '../changes/clear-chat';
import { cutAtEachWrite, newServer, type Started, startChat } from '../changes/peer-server.fixture';
import { idOf, newFriend, text } from '../conversation/conversation.fixture';

const friend = newFriend();
/**
 * The lengths matter: a room needs 64 hex digits and a device 32, or the message is refused before
 * its content is looked at.
 */
const [room, phone, tablet] = ['a'.repeat(64), 'b'.repeat(32), 'c'.repeat(32)];
/**
 * In base64 these three bytes are AQID, which is what a stored recording is compared with below.
 */
const bytes = new Uint8Array([1, 2, 3]);

beforeEach(async () => {
  resetDevice();
  await nativeProfile.initialize();
  // Receipts leave in the ordinary way: that of the secure chats isn't built yet.
  const fences = [{ contextKey: `g:${idOf(9)}`, room }];
  const status = { instance: tablet, revision: 1, ready: true, fences, authorities: [], upgradedPeers: [] };
  provideNativeModule('RivuSecureMessaging', {
    status: async (owner: string) => JSON.stringify({ owner, device: { device: tablet }, ...status }),
  });
});
// The module is taken away again so that it doesn't stay in place after a test.
afterEach(() => provideNativeModule('RivuSecureMessaging', null));

/** `relay` answers the requests for parts of files. */
async function start(...messages: ChatMessage[]) {
  const relay = vi.fn<(path: string) => Promise<unknown>>();
  const server = Object.assign(newServer(friend), { secureMessagingRequest: relay });
  const { chat, identity, received, shown } = await startChat(server);
  // Earlier messages go straight into the history, without passing through the receiving code that
  // is under test.
  await chat.serial(() => chat.commit(messages));
  // Packets take the same way as real ones, through the endpoint that the chat has registered.
  // `changes` is spread last, so a case can replace the sender, the device or the whole payload;
  // with `own` the sender becomes this user's key.
  const receive = (type: string, data: object, id = idOf(1), changes: Partial<SecureReceivedMessage> = {}) =>
    secureChatEndpoint(identity.publicKey, chat.secureTarget)!.receive({
      ...{ id, room, sender: changes.own ? identity.publicKey : friend.key, senderDevice: phone },
      ...{ own: false, published: false, payload: { type, time: 1000, data: data as never } },
      ...changes,
    });
  const find = (id = idOf(1)) => chat.messages.find(message => message.id === id);
  return { chat, identity, receive, received, shown, find, relay };
}

/** A file, whatever `digest` says of it, and its first part. */
async function sealedFile(id = idOf(1), digest?: string, content = bytes) {
  digest ??= await digestFile(content);
  const { length } = content;
  const media = createSecureMedia({ id, room, senderDevice: phone, bytes: length, digest }, randomBytes);
  const sealed = await sealSecureMediaPart(media, 0, content.subarray(0, FILE_PART_BYTES), randomBytes);
  const part = { index: 0, ...sealed };
  const { parts } = media;
  const attachment = { name: 'a.txt', mime: 'text/plain', kind: 'file', bytes: length, parts, digest } as const;
  const voice = { mime: 'audio/mp4', duration: 1000, bytes: 3 } as const;
  return { secureMedia: media, part, attachment, voice };
}

test('what lies in the message is refused for good, so that it holds back no other', async () => {
  const { receive, chat, relay } = await start(text(5, { from: 'peer', text: 'Kept' }));
  const { secureMedia, voice, attachment, part } = await sealedFile();
  const invite = { togetherInvite: { owner: friend.key, id: idOf(2) } };
  const foreign = { ...secureMedia, id: idOf(2) };
  // The cases follow the path of a message: first the envelope around it, then its content, then
  // the descriptor of its file, and last the fetched part. A time of 1e15 ms lies more than 31,000
  // years after 1970, far beyond any tolerance for clocks.
  const cases: [text: string, type: string, data: object, changes?: object][] = [
    ['Неверное защищённое сообщение.', 'missed', {}],
    ['Неверное защищённое сообщение.', 'text', { text: 'a' }, { sender: room }],
    ['Неверное защищённое сообщение.', 'text', { text: 'a' }, { payload: { type: 'text', time: 1e15, data: {} } }],
    ['Неверное текстовое сообщение.', 'text', { text: '' }],
    ['Неверное приглашение в конверт.', 'voice', { voice: { ...voice, base64: 'AQID' }, ...invite }],
    ['Неверное защищённое вложение.', 'text', { text: 'a', secureMedia }],
    ['Не удалось проверить защищённый медиафайл.', 'attachment', { attachment }],
    ['Защищённый файл относится к другому сообщению.', 'attachment', { attachment, secureMedia: foreign }],
    ['Повреждённое голосовое сообщение.', 'voice', { voice, secureMedia: foreign }],
    ['Не удалось проверить защищённый медиафайл.', 'voice', { voice, secureMedia }],
    ['Gone', 'voice', { voice, secureMedia }],
  ];
  for (const [reason, type, data, changes] of cases) {
    // A file that the server no longer has counts as a fault of the message, since asking again
    // wouldn't bring it. In the other cases the relay does answer, but with a replaced nonce, so
    // the part can't be opened.
    if (reason === 'Gone') relay.mockRejectedValue(new ServerRequestError('Gone', 410));
    else relay.mockResolvedValue({ ...part, nonce: '0'.repeat(48) });
    const refusal = receive(type, data, idOf(1), changes);
    // The type is passed as the message of the assertion, to show which case has failed.
    await expect(refusal, type).rejects.toBeInstanceOf(SecureChatRejectedError);
    await expect(refusal).rejects.toThrow(reason);
  }
  // The counterpart to the cases above: with no connection the same recording fails with an
  // ordinary error, which lets the message come again.
  relay.mockRejectedValue(new Error('Offline'));
  await expect(receive('voice', { voice, secureMedia })).rejects.not.toBeInstanceOf(SecureChatRejectedError);
  // Just the message from the start is left, so no refused one has put anything into the history.
  expect(chat.messages).toHaveLength(1);
});

test('a message comes twice and is there once, and only the device that sent it can repeat it', async () => {
  const { receive, chat, received, relay } = await start();
  const { secureMedia, voice, part } = await sealedFile(idOf(2));
  relay.mockResolvedValue(part);
  // The second round repeats both packets with the same ids. The recording is fetched while its
  // message is taken in, so it can be loaded right after the loop.
  for (let time = 0; time < 2; time++) {
    await receive('text', { text: 'Hello' });
    await receive('voice', { voice, secureMedia }, idOf(2));
  }
  expect(chat.messages.map(message => message.text)).toEqual(['Hello', 'Голосовое сообщение']);
  expect(await loadVoice(chat.identity, friend.key, 'peer', idOf(2))).toMatchObject({ base64: 'AQID' });
  await vi.waitFor(() => expect(received().map(({ data }) => data.messageId)).toContain(idOf(2)));
  // The content is the same as before and the sender too; the other device alone is enough for a
  // refusal.
  const foreign = receive('text', { text: 'Hello' }, idOf(1), { senderDevice: tablet });
  await expect(foreign).rejects.toThrow('уже принадлежит другому устройству');

  // A repeat after the deletion must not bring the text back. The hook still has to run for it,
  // because the message has been dealt with.
  await chat.deleteMessages([{ id: idOf(1), from: 'peer' }], 'me');
  await receive('text', { text: 'Hello' });
  expect(chat.messages[0]).toMatchObject({ deleted: true, text: '' });
  expect(chat.hooks.processed).toHaveBeenLastCalledWith(idOf(1));
});

test('a reaction that came first waits for its message, and damaged ones in the queue stop nothing', async () => {
  const { receive, chat, find } = await start();
  const queue = `${chat.historyKey}:secure-controls`;
  // The queue is a sealed list on the disk. Here it can be opened, but its one entry is no valid
  // packet.
  device.disk.set(queue, encryptLocal([{ packet: 'damaged' }], chat.identity, randomBytes));
  // `author` names who wrote the message that is reacted to, not who reacts. That message isn't
  // here yet, so the reaction has to stay in the queue.
  await receive('reaction', { messageId: idOf(1), author: friend.key, emoji: '👍' }, idOf(2));
  expect(device.disk.has(queue)).toBe(true);
  await receive('text', { text: 'Hello' });
  expect(find()?.reactions?.peer?.emoji).toBe('👍');
  // Once the reaction is applied the key is gone altogether, and the damaged entry with it.
  expect(device.disk.has(queue)).toBe(false);

  // Now the queue isn't even a list. A text gets through, since a failure to apply the queue is
  // ignored after a message was taken in. A reaction to an unknown message has nowhere to wait and
  // is refused for good, so that it doesn't block the ones behind it.
  device.disk.set(queue, encryptLocal('damaged', chat.identity, randomBytes));
  await receive('text', { text: 'Still here' }, idOf(3));
  const unheld = receive('reaction', { messageId: idOf(9), author: friend.key, emoji: '👍' }, idOf(4));
  await expect(unheld).rejects.toBeInstanceOf(SecureChatRejectedError);
});

test('a file is shown at once, fetched after that, and tried again when that failed', async () => {
  const { receive, chat, find, relay, received } = await start();
  const { secureMedia, attachment, part } = await sealedFile();
  // The first request fails and later ones succeed, which gives the order pending, failed, here.
  relay.mockRejectedValueOnce(new Error('Offline')).mockResolvedValue(part);
  await receive('attachment', { attachment, secureMedia });
  expect(find()?.mediaDownload).toBe('pending');
  await vi.waitFor(() => expect(find()?.mediaDownload).toBe('failed'));
  // The sender must not hear of the file while it isn't here, although its message is already in
  // the chat.
  expect(received()).toEqual([]);

  // Two callers at once share one download: the relay is asked twice in all, once for the failed
  // try and once for both of these.
  await Promise.all([
    chat.secureFiles.finishSecureAttachment(find()!),
    chat.secureFiles.finishSecureAttachment(find()!),
  ]);
  expect(relay).toHaveBeenCalledTimes(2);
  expect(find()).not.toHaveProperty('mediaDownload');
  expect((await loadAttachment(chat.identity, friend.key, 'peer', idOf(1), attachment)).bytes).toEqual(bytes);
  await vi.waitFor(() => expect(received()).toHaveLength(1));

  // The bytes and the descriptor are the same and just the name differs. That already makes it
  // another file under an id in use.
  const other = { ...attachment, name: 'b.txt' };
  await expect(receive('attachment', { attachment: other, secureMedia })).rejects.toThrow('другой файл');
});

test('a file that the connection has cut off comes by itself; one that is refused or wrong waits for the user', async () => {
  const { receive, chat, find, relay } = await start();
  // Three ways to fail: the first file arrives but doesn't match its digest, the second is refused
  // with 410, and the third is lost with the connection.
  const [wrong, gone, cut] = [
    await sealedFile(idOf(1), '1'.repeat(64)),
    await sealedFile(idOf(2)),
    await sealedFile(idOf(3)),
  ];
  relay.mockResolvedValueOnce(wrong.part).mockRejectedValueOnce(new ServerRequestError('Gone', 410));
  relay.mockRejectedValueOnce(new Error('Offline'));
  // Each file is awaited before the next is sent, because the prepared answers are handed out in
  // the order of the requests.
  for (const { attachment, secureMedia } of [wrong, gone, cut]) {
    await receive('attachment', { attachment, secureMedia }, secureMedia.id);
    await vi.waitFor(() => expect(find(secureMedia.id)?.mediaDownload).toBe('failed'));
  }

  relay.mockResolvedValue(cut.part);
  // A plain start doesn't try the failed files again at once, so the count stays at three. The end
  // of an outage does, and just for the file that the connection had cut off: four requests, not
  // six.
  chat.secureFiles.start();
  expect(relay).toHaveBeenCalledTimes(3);
  chat.goOnAfterOutage();
  await vi.waitFor(() => expect(find(idOf(3))).not.toHaveProperty('mediaDownload'));
  expect(relay).toHaveBeenCalledTimes(4);
  for (const id of [idOf(1), idOf(2)]) expect(find(id)?.mediaDownload).toBe('failed');
});

test('a file for which the disk has no room leaves the little that there is, and waits for the user', async () => {
  const { receive, chat, shown, find, relay } = await start();
  // One byte more than a part holds makes two parts: the first is fetched, and the second request
  // fails with the text of a full disk.
  const { attachment, secureMedia, part } = await sealedFile(idOf(1), undefined, new Uint8Array(FILE_PART_BYTES + 1));
  const full = 'No space left on device';
  relay.mockResolvedValueOnce(part).mockRejectedValue(new Error(full));
  await receive('attachment', { attachment, secureMedia });
  await vi.waitFor(() => expect(find()?.mediaDownload).toBe('failed'));
  // The part that had already been stored is removed again, and the user is shown the reason.
  expect([await attachmentBlobs.keys('file:'), shown.errors]).toEqual([[], [full]]);
  // Neither the end of an outage nor a new start makes room on the disk, so neither may cause a
  // third request.
  chat.goOnAfterOutage();
  chat.secureFiles.start();
  expect(relay).toHaveBeenCalledTimes(2);
});

test('a photo that is here stays, however often somebody looks at it while the disk has no room for its copy', async () => {
  const { receive, chat, find, relay } = await start();
  const { attachment, secureMedia, part } = await sealedFile();
  // From the second request on the relay refuses, so whatever is read later must come from the
  // parts on this device.
  relay.mockResolvedValueOnce(part).mockRejectedValue(new ServerRequestError('Gone', 410));
  await receive('attachment', { attachment, secureMedia });
  await vi.waitFor(() => expect(find()).not.toHaveProperty('mediaDownload'));
  // As after a backup was restored: that brings the parts alone.
  device.files.clear();
  // The hook is shared by the whole file system in memory. It is put back even when an expectation
  // fails, so that later tests can write.
  const { beforeWrite } = files;
  onTestFinished(() => void Object.assign(files, { beforeWrite }));
  // Just the readable copy fails to be written; the stored parts stay as they are.
  files.beforeWrite = uri => {
    if (uri.includes('/media-')) throw new Error('No space left on device');
  };
  for (let look = 0; look < 3; look++) await expect(chat.attachmentData(find()!)).rejects.toThrow('No space');
  files.beforeWrite = beforeWrite;
  // Three failed looks haven't marked the photo as lost or removed its parts, so it opens as soon
  // as there is room.
  expect((await chat.attachmentData(find()!)).bytes).toEqual(bytes);
});

test.each([true, false])(
  'a photo that nobody looks at any more before it was read isn’t fetched again (own: %s)',
  async own => {
    const { receive, chat, find, relay, received } = await start();
    const { attachment, secureMedia, part } = await sealedFile();
    relay.mockResolvedValueOnce(part).mockRejectedValue(new ServerRequestError('Gone', 410));
    await receive('attachment', { attachment, secureMedia }, idOf(1), { own, published: own });
    await vi.waitFor(() => expect(find()).not.toHaveProperty('mediaDownload'));
    await vi.waitFor(() => expect(received()).toHaveLength(own ? 0 : 1));
    // The signal is already aborted when the photo is asked for. Such an end says nothing about
    // the stored file and must not be taken for damage, which would start a new download.
    await expect(chat.attachmentData(find()!, AbortSignal.abort())).rejects.toThrow('отменена');
    expect(find()).not.toHaveProperty('mediaDownload');
    // A new download or a second receipt would come in the background, so it gets some time to
    // show itself before the counts are compared.
    await new Promise(resolve => setTimeout(resolve, 50));
    expect([relay.mock.calls.length, received().length]).toEqual([1, own ? 0 : 1]);
  },
);

test('a file that can’t be had for a day comes soon after it can', async () => {
  const { receive, chat, find, relay } = await start();
  const { attachment, secureMedia } = await sealedFile();
  relay.mockRejectedValue(new ServerRequestError('Busy', 503));
  await receive('attachment', { attachment, secureMedia });
  await vi.waitFor(() => expect(find()?.mediaDownload).toBe('failed'));
  // The clock is replaced, so that the waiting time between two tries passes without real waiting.
  const clock = vi.spyOn(performance, 'now');
  onTestFinished(() => clock.mockRestore());
  // The spy is set after the first failure, so its count lags one behind that of the relay: at the
  // second request one change is expected.
  const marked = vi.spyOn(chat, 'changeMessage');
  let now = performance.now();
  for (let tries = 2; tries < 12; tries++) {
    // Each round moves the clock on by 600,000 ms, which is ten minutes, and expects exactly one
    // new request. If the pause grew with each failure beyond that, one of the ten rounds would
    // get no request and time out.
    now += 600_000;
    clock.mockReturnValue(now);
    chat.secureFiles.start();
    await vi.waitFor(() => expect(relay).toHaveBeenCalledTimes(tries));
    // By then the next turn is planned.
    await vi.waitFor(() => expect(marked).toHaveBeenCalledTimes(tries - 1));
  }
});

test('files of a long absence come two at a time: each is held in memory as a whole', async () => {
  const { chat, receive, find, relay } = await start();
  const files = await Promise.all([1, 2, 3].map(number => sealedFile(idOf(number))));
  const answers: (() => void)[] = [];
  // Requests are left open, and each is matched to its file by the id in the path. This lets the
  // test decide when a download ends.
  relay.mockImplementation(path => {
    const { part } = files.find(({ secureMedia }) => path.includes(secureMedia.id))!;
    return new Promise(resolve => answers.push(() => resolve(part)));
  });
  for (const { attachment, secureMedia } of files)
    await receive('attachment', { attachment, secureMedia }, secureMedia.id);
  // This can't be a waitFor: two requests would satisfy it at once, without showing that a third
  // doesn't follow.
  await new Promise(resolve => setTimeout(resolve, 50));
  expect(answers).toHaveLength(2);
  // Many polls pass until all are here: each that joined them would leave something in memory for every file.
  const joined = vi.spyOn(chat.secureFiles, 'finishSecureAttachment');
  chat.secureFiles.start();
  // The third request appears after one of the first two is answered, so the loop waits for an
  // answer to exist before it gives it.
  for (let done = 0; done < 3; done++) {
    await vi.waitFor(() => expect(answers.length).toBeGreaterThan(done));
    answers[done]!();
  }
  for (const { secureMedia } of files) {
    await vi.waitFor(() => expect(find(secureMedia.id)).not.toHaveProperty('mediaDownload'));
  }
  expect(joined).not.toHaveBeenCalled();
});

test('whoever has sent many files keeps nobody else’s waiting until the last has come', async () => {
  const { chat: busy, receive, relay } = await start();
  const files = await Promise.all([1, 2, 3, 4].map(number => sealedFile(idOf(number))));
  const answers: (() => void)[] = [];
  relay.mockImplementation(path => {
    const { part } = files.find(({ secureMedia }) => path.includes(secureMedia.id))!;
    return new Promise(resolve => answers.push(() => resolve(part)));
  });
  // Downloads still open at the end would hold their places in later tests. The chat is closed
  // first, so that the answers don't set off further work in it.
  onTestFinished(() => {
    busy.close();
    for (const answer of answers) answer();
  });
  for (const { attachment, secureMedia } of files)
    await receive('attachment', { attachment, secureMedia }, secureMedia.id);
  // Two downloads of this chat are running now and two more files are waiting.
  await vi.waitFor(() => expect(answers).toHaveLength(2));

  const other = newFriend();
  const { attachment, secureMedia, part } = await sealedFile(idOf(5));
  // The other friend's server answers at once, so any delay comes from waiting for a turn.
  const server = Object.assign(newServer(other), { secureMessagingRequest: async () => part });
  const { chat, identity } = await startChat(server);
  const payload = { type: 'attachment', time: 1000, data: { attachment, secureMedia } as never };
  const source = { id: idOf(5), room, sender: other.key, senderDevice: phone, own: false, published: false };
  await secureChatEndpoint(identity.publicKey, chat.secureTarget)!.receive({ ...source, payload });
  // Just one download is released; the remaining answers are held back until the cleanup. The
  // other friend's file therefore has to arrive without the busy chat finishing all of its own.
  answers[0]!();
  await vi.waitFor(() => expect(chat.messages[0]).not.toHaveProperty('mediaDownload'));
});

test('a file that the user removes before it has come is not fetched again, and counts as received', async () => {
  const { receive, chat, identity, find, relay, received } = await start();
  const { attachment, secureMedia } = await sealedFile();
  relay.mockRejectedValue(new Error('Offline'));
  await receive('attachment', { attachment, secureMedia });
  await vi.waitFor(() => expect(find()?.mediaDownload).toBe('failed'));
  // The mark is written straight to the disk, as the removal of the media leaves it, while the
  // message itself stays in the chat.
  const mark = mediaRemovedKey(identity.publicKey, friend.key, { from: 'peer', id: idOf(1) });
  device.disk.set(mark, encryptLocal(true, identity, randomBytes));
  chat.goOnAfterOutage();
  await vi.waitFor(() => expect(find()).not.toHaveProperty('mediaDownload'));
  await vi.waitFor(() => expect(received()).toHaveLength(1));
  // The one request is the failed try from before the removal. The sender gets a receipt all the
  // same and has no reason to go on offering the file.
  expect(relay).toHaveBeenCalledTimes(1);
});

test.each(['deleted', 'cleared'])(
  'the sender of a file that is %s before it is here hears that it had come',
  async how => {
    const { receive, chat, find, relay, received } = await start();
    const { attachment, secureMedia } = await sealedFile();
    relay.mockRejectedValue(new Error('Offline'));
    await receive('attachment', { attachment, secureMedia });
    await vi.waitFor(() => expect(find()?.mediaDownload).toBe('failed'));
    if (how === 'cleared') await clearChat(chat);
    else await chat.deleteMessages([{ id: idOf(1), from: 'peer' }], 'me');
    // The file's bytes were not here at any time, yet exactly one receipt is expected. Without it
    // the sender would wait for a file that nobody here wants any more.
    await vi.waitFor(() => expect(received()).toMatchObject([{ data: { messageId: idOf(1) } }]));
  },
);

test('the sender of a file hears that it is here, wherever the app is killed', async () => {
  const { attachment, secureMedia, part } = await sealedFile();
  const payload = { type: 'attachment', time: 1000, data: { attachment, secureMedia } as never };
  const message = { id: idOf(1), room, sender: friend.key, senderDevice: phone, own: false, published: false, payload };
  // Stands for the server's memory of what was taken: it is set after `receive` has succeeded, so
  // a run killed before that gets the message again, and one killed later doesn't.
  let isTaken = false;
  const take = async ({ chat, identity, server }: Started) => {
    Object.assign(server, { secureMessagingRequest: async () => part });
    if (!isTaken) await secureChatEndpoint(identity.publicKey, chat.secureTarget)!.receive(message);
    isTaken = true;
    chat.secureFiles.start();
    await Promise.all(
      chat.pendingWork().secureDownloads.map(waiting => chat.secureFiles.finishSecureAttachment(waiting)),
    );
  };
  // Each run that is to be cut begins with a message not yet taken. The run after the restart
  // calls `take` directly and so keeps what the killed one had reached.
  const work = (started: Started) => {
    isTaken = false;
    return take(started);
  };
  await cutAtEachWrite('killed', friend, work, async started => {
    await take(started);
    // A failure to send is ignored here, because the expectations below look at what has reached
    // the server in the end.
    await started.chat.receipts.flushSecureReceipts().catch(() => {});
    // Wherever the cut was, the file must be complete and its sender informed. A receipt may have
    // gone out twice, so the list is just required not to be empty.
    expect(started.chat.messages[0]).not.toHaveProperty('mediaDownload');
    expect(started.received()).not.toEqual([]);
  });
});

test('what another own device sent and read is the same here, and the friend hears nothing of it again', async () => {
  const theirs = text(5, { from: 'peer', text: 'Read elsewhere' });
  const { receive, find, relay, received } = await start(theirs, text(6, { text: 'Deleted elsewhere' }));
  const { secureMedia, attachment, part } = await sealedFile(idOf(2));
  relay.mockResolvedValue(part);
  // An own text that isn't published yet is kept as pending; the published attachment after it
  // becomes queued.
  await receive('text', { text: 'From the tablet' }, idOf(1), { own: true });
  await receive('attachment', { attachment, secureMedia }, idOf(2), { own: true, published: true });
  await receive('reaction', { messageId: idOf(5), author: friend.key, emoji: '👍' }, idOf(3), { own: true });
  await receive('receipt', { messageId: idOf(5), status: 'read' }, idOf(4), { own: true });
  // The deletion has an id of its own, 7, and names message 6 in its list.
  const deletion = { messageId: idOf(7), messageDeletion: { v: 1, ids: [idOf(6)] } };
  await receive('receipt', deletion, idOf(7), { own: true });

  expect(find(idOf(1))).toMatchObject({ from: 'me', status: 'pending', securePending: true });
  await vi.waitFor(() => expect(find(idOf(2))).not.toHaveProperty('mediaDownload'));
  expect(find(idOf(2))).toMatchObject({ from: 'me', status: 'queued' });
  // The time of reading is that of the packet, 1000, not the moment of its arrival. The receipt
  // counts as sent, because the other device has already told the friend.
  expect(find(idOf(5))).toMatchObject({ readAt: 1000, readReceiptSent: true, reactions: { me: { emoji: '👍' } } });
  expect(find(idOf(6))?.deleted).toBe(true);
  expect(received()).toEqual([]);
  // An own id can't be given a second content either, even from the same device.
  await expect(receive('text', { text: 'Another' }, idOf(1), { own: true })).rejects.toThrow('другие данные');
});

test('receipts wait for the server and survive a restart, and polls go on with those that are left', async () => {
  const { receive, chat } = await start();
  // Without a server the receipts can't leave, so all 101 have to be kept on the disk until the
  // next start.
  chat.server = undefined;
  for (let number = 1; number <= 101; number++) await receive('text', { text: 'Hello' }, idOf(number));
  chat.close();
  const server = newServer(friend);
  const next = await startChat(server);
  // The first request fails and puts back a server that accepts, so just one attempt is lost.
  server.refuses = () => {
    server.refuses = () => {};
    throw new Error('Offline');
  };
  await expect(next.chat.receipts.flushSecureReceipts()).rejects.toThrow('Offline');
  // One call sends at most 100 receipts: nothing has arrived after the failed attempt, 100 after
  // the next one, and the last one needs a further call.
  for (const sent of [0, 100]) {
    expect(next.received()).toHaveLength(sent);
    await next.chat.receipts.flushSecureReceipts();
  }
  // Each message is confirmed once and in the order of the history, in spite of the failed
  // attempt.
  expect(next.received().map(({ data }) => data.messageId)).toEqual(next.chat.messages.map(({ id }) => id));
  // With nothing left to send, a poll must not read the storage again.
  const read = vi.spyOn(socialLetterStorage, 'get');
  await next.chat.receipts.flushSecureReceipts();
  expect(read).not.toHaveBeenCalled();
});
