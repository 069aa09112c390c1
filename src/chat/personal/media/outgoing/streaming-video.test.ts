/*
 * Sends videos that are encoded, uploaded and finalized step by step, and breaks this off at many
 * points to see what stays on the device, at the relay and in the chat. The relay, the server and
 * the device outlive a chat, so a restart is `closeAndWait` followed by `startVideoChat` with the
 * same ones. `device.isRestarted` decides whether the encoding has survived: if not, the video
 * begins anew under a new message id, and the old message has to go without taking the source
 * along. The `on...` and `before...` hooks fail or hold single steps.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { idOf } from '@/basics/numbered-ids.fixture';
import { device as phone, resetDevice } from '@/core/crypto/profile/device.fixture';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { setPairState } from '@/core/storage/history/pair-state';
import { attachmentBlobs } from '@/core/storage/media/blob-store';
import { removeContact } from '@/model/contacts/ended-pairings';
import { ServerRequestError } from '@/net/api/client/request-errors';
import { eventually } from '../../../media/file.fixture';
import { MediaV2TerminalProducerError } from '../../../media/streaming/failures';
import { createRelay, plan } from '../../../media/streaming/transfer.fixture';
import { startVideoChat, videoDevice, videoServer } from '../../../media/video-chat.fixture';
import { clearChat } from '../../changes/clear-chat';
import { newFriend } from '../../conversation/conversation.fixture';

/**
 * The size is that of the plan which the fixtures work with.
 */
const picked = { kind: 'video', name: 'lake.mov', uri: 'file:///lake.mov', size: plan.sourceBytes } as const;

beforeEach(async () => {
  resetDevice();
  await nativeProfile.initialize();
});

async function start() {
  const relay = createRelay();
  const server = videoServer(newFriend(), relay);
  const device = videoDevice(relay);
  return { relay, server, device, ...(await startVideoChat(server, device)) };
}

/** The app was closed while it sent a video. */
async function startInterrupted() {
  const { chat, ...started } = await start();
  // An upload that never ends keeps the video halfway until the chat is closed.
  started.relay.onUpload = () => new Promise(() => {});
  chat.sendStreamingVideo({ source: picked, caption: 'The lake' }).catch(() => {});
  // Closing earlier would end the chat before the transfer has reached its upload, and the tests
  // would start from another state.
  await eventually(() => expect(started.relay.uploads).not.toEqual([]));
  const [old] = chat.messages;
  await chat.closeAndWait();
  return { ...started, old: old! };
}

/**
 * Records of videos under way. An empty list means that nothing is left to resume.
 */
const recordsOf = () => [...phone.disk.keys()].filter(key => key.includes(':media-v2-'));

test('a video is sent, and its record goes', async () => {
  const { chat, relay, device } = await start();
  // Nobody is offered to send it again as soon as it is shown.
  const saved = (id: string) => expect(chat.outgoingSending(id)).toBe(true);
  await chat.sendStreamingVideo({ source: picked, caption: ' The lake ', saved });
  expect(chat.messages).toMatchObject([
    { status: 'queued', text: 'The lake', attachment: { bytes: 6000 }, mediaV2: { state: 'final', actualSegments: 3 } },
  ]);
  // 'release' comes as the last word to the encoder, once the server has the video as final.
  expect([relay.state, device.film.told.at(-1), recordsOf()]).toEqual(['final', 'release', []]);
});

test('a video that the server had whole by the next attempt takes no room for its sending any more', async () => {
  const { chat, relay, server, device } = await start();
  const { finalizeMediaV2, startMediaV2 } = server;
  // The server finalizes the video, but its answer is lost. The next start fails too, so within
  // this attempt the sender has no way to learn that all went well.
  server.finalizeMediaV2 = async (...rest) => {
    await finalizeMediaV2(...rest);
    server.startMediaV2 = () => Promise.reject(new Error('The network is gone'));
    throw new Error('The network is gone');
  };
  await expect(chat.sendStreamingVideo({ source: picked })).rejects.toThrow('The network is gone');
  // The relay is done, yet the encoding is only paused, since the sender must still be able to go
  // on with it.
  expect([relay.state, device.film.told.at(-1)]).toEqual(['final', 'pause']);
  server.startMediaV2 = startMediaV2;
  await chat.retry(chat.messages[0]!.id);
  expect(chat.messages).toMatchObject([{ status: 'queued', mediaV2: { state: 'final' } }]);
  expect(device.film.told.at(-1)).toBe('release');
});

test('nothing is left of a video that could not be stored', async () => {
  const { chat, device } = await start();
  // Fails before the message is stored, so there is nothing that a user could retry and everything
  // has to be cleared away.
  device.beforeKey = async () => {
    throw new Error('No key');
  };
  await expect(chat.sendStreamingVideo({ source: picked })).rejects.toThrow('No key');
  expect([chat.messages, recordsOf(), await attachmentBlobs.keys('file:')]).toEqual([[], [], []]);
  // The encoding is cancelled and not paused, as no message is left that could resume it.
  expect(device.film.told).toEqual(['cancel']);
  // Others don't wait for it.
  device.beforeKey = async () => {};
  await chat.sendStreamingVideo({ source: picked });
});

test('a video that begins anew after a restart is never lost: its old message stays until the new one is stored', async () => {
  const { old, relay, server, device } = await startInterrupted();
  // The user hasn't given it up by closing the app.
  expect([device.film.told, device.released, relay.calls]).toEqual([['pause'], [true], ['start']]);

  const { chat, shown } = await startVideoChat(server, device);
  device.beforeKey = async () => {
    throw new Error('No key');
  };
  // The restart has lost the encoding, so the retry needs a new key. When it gets none, the old
  // message must stay as it was.
  await expect(chat.retry(old.id)).rejects.toThrow('No key');
  expect(shown.messages).toMatchObject([{ id: old.id, status: 'pending' }]);
  expect([device.film.told, device.removed]).toEqual([['pause'], []]);

  device.beforeKey = async () => {};
  relay.onUpload = async () => {};
  await chat.retry(old.id);
  // What was written after it stays there.
  expect(shown.messages).toMatchObject([{ status: 'queued', text: 'The lake', time: old.time }]);
  // The replacement is a message of its own, with its own id.
  expect(shown.messages[0]!.id).not.toBe(old.id);
  // The old transfer is revoked aside from the retry, so it may come a little later.
  await eventually(() => expect(server.revoked).toContain(old.id));
  // The old message is deleted, but its source is not removed with it.
  expect(device.removed).toEqual([]);
});

test('a video during which the app ends each time waits for the user at last', async () => {
  const { relay, server, device } = await startInterrupted();
  // With the run in `startInterrupted` this makes four runs that ended during the upload.
  for (let runs = 0; runs < 3; runs++) {
    const { chat } = await startVideoChat(server, device);
    // Emptied so that the wait below sees an upload of this run and not one of the run before.
    relay.uploads = [];
    // The id is read afresh in each run, because a video that begins anew gets another one.
    chat.retry(chat.messages[0]!.id).catch(() => {});
    await eventually(() => expect(relay.uploads).not.toEqual([]));
    await chat.closeAndWait();
  }
  relay.onUpload = async () => {};
  const { chat, shown } = await startVideoChat(server, device);
  const { id } = shown.messages[0]!;
  // The fifth run is refused with a notice instead of an attempt, and the video is no longer due
  // by itself.
  await expect(chat.retry(id)).rejects.toThrow('закрылось');
  expect([chat.outgoingError(id), chat.departures.isDue(id)]).toEqual([expect.stringContaining('закрылось'), false]);
  // Asked once more by the user, it is sent.
  await chat.retry(id);
  expect(shown.messages).toMatchObject([{ status: 'queued', text: 'The lake' }]);
});

test('a video that finds no server in several runs leaves by itself once there is one', async () => {
  const { relay, server, device } = await startInterrupted();
  relay.onUpload = async () => {};
  const { startMediaV2 } = server;
  // One run more than in the test above, and still no notice at the end: a run that never reached
  // the server is not counted as one that the video has ended.
  for (let runs = 0; runs < 4; runs++) {
    const ask = vi.fn(() => Promise.reject(new TypeError('The network is gone')));
    server.startMediaV2 = ask;
    const { chat } = await startVideoChat(server, device);
    // Only the outbox is flushed here. Nobody presses retry, neither in these runs nor in the last
    // one.
    chat.outbox.flushOutbox();
    await eventually(() => expect(ask).toHaveBeenCalled());
    await chat.closeAndWait();
  }
  server.startMediaV2 = startMediaV2;
  const { chat, shown } = await startVideoChat(server, device);
  chat.outbox.flushOutbox();
  await eventually(() => expect(shown.messages).toMatchObject([{ status: 'queued', text: 'The lake' }]));
});

test('a video that has begun anew is there once, though the app ended before its old message was deleted', async () => {
  const { old, server, device } = await startInterrupted();

  const { chat: second } = await startVideoChat(server, device);
  // The deletion of the old message never ends, so the chat is closed while the old and the new
  // message are both stored.
  vi.spyOn(second, 'deleteMessages').mockReturnValue(new Promise(() => {}));
  second.retry(old.id).catch(() => {});
  await eventually(() => expect(second.messages).toHaveLength(2));
  await second.closeAndWait();

  const { chat, shown } = await startVideoChat(server, device);
  // The next start completes what was cut off: the old message goes and the new one stays, still
  // pending.
  await chat.outgoingVideos.finishReplacements();
  expect(shown.messages).toMatchObject([{ status: 'pending', text: 'The lake' }]);
  expect(shown.messages[0]!.id).not.toBe(old.id);
  // The source must not go with the old message, as the new one has yet to be sent.
  expect(device.removed).toEqual([]);
});

test('a video that has begun anew is there once, though its old message could not be deleted at first', async () => {
  const { old, relay, server, device } = await startInterrupted();
  relay.onUpload = async () => {};
  const { chat, shown } = await startVideoChat(server, device);
  // Only the first deletion fails. Later calls reach the real method, so the old message can still
  // go within the same retry.
  vi.spyOn(chat, 'deleteMessages').mockRejectedValueOnce(new Error('No space left on device'));
  await chat.retry(old.id);
  expect(shown.messages).toMatchObject([{ status: 'queued', text: 'The lake' }]);
});

test('a video whose encoding survived the restart goes on with its key and its header', async () => {
  const { chat: first, relay, server, device } = await start();
  relay.onUpload = () => new Promise(() => {});
  first.sendStreamingVideo({ source: picked }).catch(() => {});
  await eventually(() => expect(relay.uploads).not.toEqual([]));
  const { header } = relay;
  await first.closeAndWait();

  // The encoding is still there, so the video keeps its message id, and the second and third chat
  // use the same one.
  device.isRestarted = false;
  relay.onUpload = async () => {};
  // Everything is uploaded, but the video can't be finalized. Its record must stay for the third
  // chat.
  relay.onFinalize = async () => {
    throw new Error('The server is gone');
  };
  const second = await startVideoChat(server, device);
  const { id } = second.chat.messages[0]!;
  await expect(second.chat.retry(id)).rejects.toThrow('The server is gone');
  // The parts already uploaded belong to the first header, so the resumed transfer has to present
  // the same one.
  expect(relay.header).toEqual(header);
  expect(second.chat.outgoingError(id)).toBe('The server is gone');
  await second.chat.closeAndWait();

  // All that is missing by now is the server's word.
  relay.onFinalize = async () => {};
  relay.uploads.length = 0;
  const third = await startVideoChat(server, device);
  await third.chat.retry(id);
  expect(third.chat.messages).toMatchObject([{ id, status: 'queued', mediaV2: { state: 'final' } }]);
  // No upload in the third run: it only has the video finalized, and then the record goes.
  expect([relay.uploads, relay.state, recordsOf()]).toEqual([[], 'final', []]);
});

test.each([
  ['is still encoded', false],
  ['has to begin anew', true],
])(
  'a video for somebody known from a card alone leaves once a code has connected the two: it %s',
  async (_, isRestarted) => {
    const { chat, relay, server, device, identity, friend } = await start();
    const { startMediaV2 } = server;
    // The server refuses to start a transfer between two who aren't connected yet.
    server.startMediaV2 = () => Promise.reject(new ServerRequestError('Вы ещё не связаны', 409));
    await expect(chat.sendStreamingVideo({ source: picked })).rejects.toThrow('Вы ещё не связаны');
    await chat.closeAndWait();

    const epoch = idOf(1);
    // Stands for the code that connects the two: from here on the pair has an epoch, on the device
    // and at the server.
    await setPairState(identity.publicKey, friend.key, { epoch, active: true, cleaned: true, revision: 1 });
    Object.assign(server, { startMediaV2, pairScope: { peer: friend.key, epoch } });
    device.isRestarted = isRestarted;
    const { chat: next, shown } = await startVideoChat(server, device);
    await next.retry(next.messages[0]!.id);
    expect(shown.messages).toMatchObject([{ status: 'queued', mediaV2: { state: 'final' } }]);
    // The header that arrives must name the new epoch in both cases, also when the encoding from
    // before the connection is used further.
    const header = friend.open(relay.header!, identity.publicKey).data.mediaV2Open;
    expect(header).toMatchObject({ manifest: { checkpoint: { epoch } } });
  },
);

test('a video that broke off goes on by itself, also after a restart, unless the server refuses it', async () => {
  const { chat, relay, server, device } = await start();
  relay.onUpload = () => Promise.reject(new Error('RIVU_APP_MEDIA_V2_UPLOAD_V1:http-403'));
  await expect(chat.sendStreamingVideo({ source: picked })).rejects.toThrow('http-403');
  relay.onUpload = async () => {};
  const { calls } = relay;
  // `calls` is the relay's own list, so its length grows with each later request.
  const asked = calls.length;
  // The end of an outage is no reason to repeat what the server has refused. A restart with a
  // flush of the outbox is, as the next lines show.
  chat.goOnAfterOutage();
  expect(calls).toHaveLength(asked);
  await chat.closeAndWait();
  const { chat: next } = await startVideoChat(server, device);
  next.outbox.flushOutbox();
  const sent = [{ status: 'queued', mediaV2: { state: 'final' } }];
  // The video may have begun anew, so an old message that is marked as deleted is left out of the
  // comparison.
  await eventually(() => expect(next.messages.filter(({ deleted }) => !deleted)).toMatchObject(sent));
});

test.each([
  ['is gone after a restart', false],
  ['was left on another phone', true],
])('a video whose source %s says so', async (_, isRestored) => {
  const { server, device, old } = await startInterrupted();
  // The history is there but the record of the transfer is not, as on a phone that did not begin
  // the sending.
  if (isRestored) for (const key of recordsOf()) phone.disk.delete(key);
  device.runtime.resumeOutgoing = () => Promise.reject(new Error('Исходное видео больше не хранится.'));
  const { chat } = await startVideoChat(server, device);
  chat.outbox.flushOutbox();
  await eventually(() => expect(chat.outgoingError(old.id)).toMatch('Исходное видео больше не хранится.'));
});

test('a video is finished by the receipt of the peer when the answer of the server was lost', async () => {
  const { chat, relay, device, friend, identity } = await start();
  // Puts the relay back to 'open' and fails, so the sender knows neither that the video is final
  // nor that it isn't.
  relay.onFinalize = async () => {
    relay.state = 'open';
    throw new Error('The server is gone');
  };
  await expect(chat.sendStreamingVideo({ source: picked })).rejects.toThrow('The server is gone');
  const { id } = chat.messages[0]!;
  // The server's state is set before the receipt comes in, so a sender that asks it now finds the
  // video delivered.
  relay.state = 'delivered';
  await chat.inbox.receive(friend.envelope(friend.packet(identity.publicKey, 'receipt', { messageId: id })));
  // Taking in the receipt doesn't wait for the video to be finished, hence the polling.
  await eventually(() => expect(chat.messages).toMatchObject([{ status: 'delivered', mediaV2: { state: 'final' } }]));
  await eventually(() => expect([recordsOf(), device.film.told.at(-1)]).toEqual([[], 'release']));
});

test.each([
  ['while it is uploaded', 'network', 0],
  ['between two attempts', 'http-403', 1],
])('a video that the peer deletes %s stays whole in the chat of its sender', async (_, failure, retries) => {
  const { chat, relay } = await start();
  // The first upload marks the video as delivered and fails; those after it succeed. A 'network'
  // failure is overcome within the same sending, while 'http-403' ends it and takes a retry.
  relay.onUpload = async () => {
    if (relay.state === 'delivered') return;
    relay.state = 'delivered';
    throw new Error(`RIVU_APP_MEDIA_V2_UPLOAD_V1:${failure}`);
  };
  const sending = chat.sendStreamingVideo({ source: picked });
  if (retries > 0) {
    await expect(sending).rejects.toThrow(failure);
    await chat.retry(chat.messages[0]!.id);
  } else await sending;
  // No receipt packet reaches the chat here, so the status is 'queued', not 'delivered'.
  expect(chat.messages).toMatchObject([{ status: 'queued', mediaV2: { state: 'final' } }]);
  expect(recordsOf()).toEqual([]);
});

test('what the upload of a video says of its failure is not for people', async () => {
  const { chat, relay } = await start();
  relay.onUpload = () => Promise.reject(new Error('RIVU_APP_MEDIA_V2_UPLOAD_V1:http-403'));
  await expect(chat.sendStreamingVideo({ source: picked })).rejects.toThrow('http-403');
  // The thrown error keeps its code for the caller, and the chat shows a general sentence in its
  // place.
  expect(chat.outgoingError(chat.messages[0]!.id)).toBe('Не получилось. Попробуйте ещё раз.');
});

test('a video that can not be encoded any further says so, and its source stays as long as its message', async () => {
  const { chat, device, relay } = await start();
  // A terminal error means that another attempt at encoding is pointless, unlike the failures of
  // the network above.
  device.beforeStep = async () => {
    throw new MediaV2TerminalProducerError('other');
  };
  await expect(chat.sendStreamingVideo({ source: picked })).rejects.toThrow('next:other');
  // The message stays pending, but its two marks tell that it has failed for good.
  expect(chat.messages).toMatchObject([{ status: 'pending', mediaDownload: 'failed', mediaV2SendCancelled: true }]);
  // The transfer is cancelled at the server, while the film is merely paused and its source kept.
  expect([relay.calls, device.film.told, device.released]).toEqual([['start', 'cancel'], ['pause'], [false]]);
  const { id } = chat.messages[0]!;
  await expect(chat.retry(id)).rejects.toThrow('Не доставлено');
  await chat.deleteMessages([{ id, from: 'me' }]);
  // The source is removed only now, with the message that it belongs to.
  expect(device.removed).toEqual([id]);
});

test('a contact who is removed takes the videos of the chat along', async () => {
  const { chat, device, friend } = await start();
  await chat.sendStreamingVideo({ source: picked });
  const { id } = chat.messages[0]!;
  // The chat is closed first, so the clearing can't rely on an open one.
  await chat.closeAndWait();
  await removeContact(friend.key);
  expect([device.removed, await attachmentBlobs.keys('file:')]).toEqual([[id], []]);
});

test.each(['me', 'all', 'chat'] as const)(
  'a video that is deleted while it is sent leaves nothing (%s)',
  async what => {
    const { chat, shown, relay, server, device } = await start();
    relay.onUpload = () => new Promise(() => {});
    // Turns the rejection into its name at once, so it is handled even though it comes before the
    // test awaits it.
    const sending = chat.sendStreamingVideo({ source: picked }).catch((error: Error) => error.name);
    await eventually(() => expect(relay.uploads).not.toEqual([]));
    const { id } = chat.messages[0]!;
    if (what === 'chat') await clearChat(chat);
    else await chat.deleteMessages([{ id, from: 'me' }], what);
    // A deletion ends the sending as an abort and not as a failure that would be offered for a
    // retry.
    expect(await sending).toBe('AbortError');
    await eventually(() => expect(server.revoked).toContain(id));
    expect([shown.messages, recordsOf(), await attachmentBlobs.keys('file:')]).toEqual([[], [], []]);
    // The film is paused as the sending stops and cancelled once the message is gone; the source
    // goes as well.
    expect([device.film.told, device.released, device.removed[0]]).toEqual([['pause', 'cancel'], [false], id]);
  },
);

/** The peer has deleted a video, or cleared the chat, while it was still uploaded. */
async function startUnwanted() {
  const started = await start();
  const { chat, relay, friend, identity } = started;
  // A placeholder until the promise below hands out its `resolve`, which happens before the next
  // statement.
  let goOn = () => {};
  const gate = new Promise<void>(resolve => {
    goOn = resolve;
  });
  relay.onUpload = () => gate;
  const sending = chat.sendStreamingVideo({ source: picked });
  // Keeps a rejection from going unhandled when a test closes the chat. `sending` itself can still
  // be awaited and would still fail.
  sending.catch(() => {});
  await eventually(() => expect(relay.uploads).not.toEqual([]));
  const { id } = chat.messages[0]!;
  // The receipt arrives while the first upload is held at the gate, so the video is confirmed
  // before its sender has it whole.
  await chat.inbox.receive(friend.envelope(friend.packet(identity.publicKey, 'receipt', { messageId: id })));
  // Later uploads pass freely. Those that wait already still need `goOn`.
  relay.onUpload = async () => {};
  return { ...started, id, sending, goOn };
}

test('a video that the peer deletes halfway has come, once its sender has it whole', async () => {
  const { chat, sending, goOn } = await startUnwanted();
  goOn();
  await sending;
  // The early receipt was kept, so the finished video goes straight to 'delivered'.
  expect(chat.messages).toMatchObject([{ status: 'delivered', mediaV2: { state: 'final' } }]);
  expect(recordsOf()).toEqual([]);
});

// The receipt belongs to the old message id. A video that goes on keeps that id and ends as
// 'delivered'; one that begins anew has another id, for which no receipt has come, and ends as
// 'queued'.
test.each([
  ['goes on', false, 'delivered'],
  ['begins anew', true, 'queued'],
])('a video that the peer deletes halfway %s after a restart', async (_, isRestarted, status) => {
  const { chat, server, device, id } = await startUnwanted();
  await chat.closeAndWait();
  device.isRestarted = isRestarted;
  const { chat: next, shown } = await startVideoChat(server, device);
  // Only such a message has a button for it.
  expect(next.messages).toMatchObject([{ status: 'pending', mediaV2: { state: 'open' } }]);
  await next.retry(id);
  expect(shown.messages).toMatchObject([{ status, mediaV2: { state: 'final' } }]);
  expect(recordsOf()).toEqual([]);
});

test('a video that the peer deletes halfway and that can not be encoded any further leaves the chat readable', async () => {
  const { chat, server, device, friend, identity } = await start();
  // The receipt comes in right before the encoder gives up for good, so the message is confirmed
  // but can never become final.
  device.beforeStep = async () => {
    const { id } = chat.messages[0]!;
    await chat.inbox.receive(friend.envelope(friend.packet(identity.publicKey, 'receipt', { messageId: id })));
    throw new MediaV2TerminalProducerError('other');
  };
  await expect(chat.sendStreamingVideo({ source: picked })).rejects.toThrow('next:other');
  await chat.closeAndWait();
  const { chat: next } = await startVideoChat(server, device);
  // The chat must open again with this message in it, still pending and marked as cancelled.
  expect(next.messages).toMatchObject([{ status: 'pending', mediaV2SendCancelled: true }]);
});
