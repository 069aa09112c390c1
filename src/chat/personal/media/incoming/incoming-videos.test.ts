/*
 * Drives a chat that receives a streamed video through its whole life: shown while still open,
 * played from the first segments, finished, acknowledged, broken off, refused, deleted. start
 * builds the sender's header together with a relay, a server and a device, but delivers nothing.
 * The tests hand the header to chat.inbox.receive, often repeatedly, and let upload and finish
 * change what the relay holds in between. Fetching runs behind the message, so results are awaited
 * with eventually. The journal records on the phone's disk show whether work on a video is still
 * owed.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { encryptLocal } from '@/core/crypto/local-sealing';
import { device as phone, resetDevice } from '@/core/crypto/profile/device.fixture';
import { getIdentity, nativeProfile } from '@/core/crypto/profile/native-profile';
import { attachmentBlobs } from '@/core/storage/media/blob-store';
import { mediaRemovedKey } from '@/core/storage/media/personal-media-guards';
import { mediaV2ProvisionalAttachment } from '@/model/messages/streaming-video-card';
import { ServerRequestError } from '@/net/api/client/request-errors';
import { files } from '@/platform/files.memory';
import { randomBytes } from '@/platform/random';
import { secureInitialPeerEpoch } from '@/secure/protocol/trust/chat-context';
import { eventually } from '../../../media/file.fixture';
import type { MediaV2OpenManifest } from '../../../media/streaming/records';
import { createRelay, ID, plan } from '../../../media/streaming/transfer.fixture';
import { startVideoChat, videoDevice, videoServer } from '../../../media/video-chat.fixture';
import { clearChat } from '../../changes/clear-chat';
import { newFriend } from '../../conversation/conversation.fixture';

const DIGEST = 'd'.repeat(64);

// The device is emptied before the profile is initialized, so no journal or message of an earlier
// test is left on its disk when start asks for the identity.
beforeEach(async () => {
  resetDevice();
  await nativeProfile.initialize();
});

/** A friend has begun to send a video. */
async function start() {
  const relay = createRelay();
  const friend = newFriend();
  const server = videoServer(friend, relay);
  const device = videoDevice(relay);
  const { publicKey: own } = await getIdentity();
  const checkpoint = { protocol: 'pair-v2', epoch: secureInitialPeerEpoch([own, friend.key]) } as const;
  const manifest: MediaV2OpenManifest = {
    v: 2,
    id: ID,
    sender: friend.key,
    recipient: own,
    kind: 'video',
    checkpoint,
    ...plan,
  };
  const open = { v: 2, manifest, contentKey: 'c'.repeat(64) };
  // Header, transfer and message share one ID, so the tests can look up the card, the journal and
  // the stored file by the same value.
  const data = { attachment: mediaV2ProvisionalAttachment({ ...plan, caption: 'The lake' }), mediaV2Open: open };
  const header = friend.envelope(friend.packet(own, 'attachment', data, ID));
  const started = await startVideoChat(server, device);
  return {
    ...started,
    relay,
    server,
    device,
    header,
    // Puts segments at the relay without telling the chat, which has to find them by asking.
    upload(...indices: number[]) {
      for (const index of indices) relay.held.set(index, 1016);
    },
    // Must come after the uploads, because it counts what the relay holds at that moment: segments
    // 0, 1 and 2 give actualSegments 3 and actualBytes 3000.
    finish() {
      // The final manifest repeats the facts of the open one, but the two upper limits give way to
      // the actual size, segment count and digest.
      const { reservedBytes, maxSegments, ...facts } = manifest;
      const end = { actualBytes: 1000 * relay.held.size, actualSegments: relay.held.size, digest: DIGEST };
      const final = { mediaV2Final: { v: 2, manifest: { ...facts, ...end } } };
      const { nonce, ciphertext } = friend.envelope(friend.packet(own, 'attachment', final, ID));
      relay.end = { ...end, box: { nonce, ciphertext } };
    },
  };
}

/**
 * A journal is removed last of all, after the acknowledgement, so an empty list means that nothing
 * is owed for the video any more.
 */
const recordsOf = () => [...phone.disk.keys()].filter(key => key.includes(':media-v2-'));

test('a video is shown at once, can be played while it comes in, and is acknowledged when it is whole', async () => {
  const { chat, relay, header, upload, finish } = await start();
  await chat.inbox.receive(header);
  expect(chat.messages).toMatchObject([{ text: 'The lake', mediaDownload: 'pending', mediaV2: { state: 'open' } }]);
  await expect(chat.mediaV2Resource({ id: ID, from: 'peer' })).rejects.toThrow('Видео ещё готовится к просмотру.');
  upload(0, 1);
  await eventually(async () => expect(await chat.mediaV2Resource({ id: ID, from: 'peer' })).toBeTruthy());
  // It comes again with each poll.
  await chat.inbox.receive(header);
  // Two segments are enough to play, but without an end the video isn't whole and must not be
  // acknowledged yet.
  expect(relay.calls).toEqual([]);
  upload(2);
  finish();
  await eventually(() => expect(relay.calls).toEqual(['acknowledge']));
  await eventually(() => expect(recordsOf()).toEqual([]));
  const [{ mediaDownload, mediaV2, attachment }] = chat.messages as [(typeof chat.messages)[number]];
  expect([mediaDownload, mediaV2?.state, attachment?.bytes, attachment?.digest]).toEqual([
    undefined,
    'final',
    3000,
    DIGEST,
  ]);
  await chat.inbox.receive(header);
  // The journal is gone, yet the repeated header is still answered from the complete card: it adds
  // two relay calls to the one acknowledgement before.
  expect(relay.calls).toHaveLength(3);
});

test('an app that ended right before the last acknowledgement makes up for it', async () => {
  const { chat, server, device, relay, header, upload, finish } = await start();
  upload(0, 1);
  finish();
  const { ack } = server;
  // acknowledgeFinalMediaV2 confirms the receipt before it acknowledges to the relay. When the
  // receipt fails, the relay hears nothing and the journal stays, which is what the next start
  // recovers from.
  server.ack = () => Promise.reject(new Error('The app has ended'));
  await chat.inbox.receive(header);
  await eventually(() => expect(chat.messages[0]!.mediaDownload).toBeUndefined());
  await chat.closeAndWait();
  expect(recordsOf()).toHaveLength(1);

  server.ack = ack;
  // The same server and device are used again, so the second chat finds the stored video and its
  // journal. mediaReceiverReady then goes through the journals whose cards are complete.
  const second = await startVideoChat(server, device);
  second.chat.incomingVideos.mediaReceiverReady();
  await eventually(() => expect(recordsOf()).toEqual([]));
  expect(relay.calls).toEqual(['acknowledge']);
});

test('a video that the user removes before its sender has heard of it counts as received', async () => {
  const { chat, identity, server, device, relay, header, upload, finish } = await start();
  upload(0, 1);
  finish();
  const { ack } = server;
  server.ack = () => Promise.reject(new Error('Offline'));
  await chat.inbox.receive(header);
  await eventually(() => expect(chat.messages[0]!.mediaDownload).toBeUndefined());
  // The first receive has to be over before ack works again; otherwise it might acknowledge the
  // video itself, and the repeated header would prove nothing.
  await eventually(() => expect(chat.incomingVideos.mediaV2Receives.size).toBe(0));

  server.ack = ack;
  // With this, the check for the local copy can pass only through the removal mark, which is
  // looked up before the runtime is asked.
  device.runtime.resource = () => Promise.reject(new Error('There is no finished copy of this video'));
  const mark = mediaRemovedKey(identity.publicKey, server.friend.key, { from: 'peer', id: ID });
  phone.disk.set(mark, encryptLocal(true, identity, randomBytes));
  await chat.inbox.receive(header);
  expect([relay.calls.includes('acknowledge'), recordsOf()]).toEqual([true, []]);
});

// In the first row the single 404 stands between 503s, so a second question doesn't confirm that
// the video is gone, and the journal is kept for another try. In the second row the repeated
// question meets 410 again, which ends the video.
test.each([
  ['one refusal may pass', [503, 404, 503], undefined],
  ['a lasting one is the end', Array(9).fill(410), true],
] as const)('%s', async (_, refusals, isGone) => {
  const { chat, server, device, header } = await start();
  server.refusals.push(...refusals);
  await chat.inbox.receive(header);
  await eventually(() => expect(chat.messages[0]!.mediaDownload).toBe('failed'));
  expect(chat.messages[0]!.mediaV2Unavailable).toBe(isGone);
  await eventually(() => expect(recordsOf()).toHaveLength(isGone ? 0 : 1));
  // Nobody will ever need its beginning.
  await eventually(() => expect(device.removed.includes(ID)).toBe(isGone ?? false));
  // Nor does its header come again and again, which would keep later messages from coming.
  expect(await chat.inbox.receive(header)).toBe(isGone ?? false);
  expect(recordsOf()).toHaveLength(isGone ? 0 : 1);
});

test('a video that is here is not called gone when the server forgets it before the last word', async () => {
  const { chat, server, shown, device, header, upload, finish } = await start();
  upload(0, 1);
  finish();
  // The video is already stored when the receipt is refused as gone, and further questions are
  // refused too. The method end marks only cards that are still awaited and returns before
  // removeTransfer without that mark, so the journal goes but the file stays.
  server.ack = async () => {
    server.refusals.push(410, 410, 410);
    throw new ServerRequestError('Передача не найдена.', 410);
  };
  await chat.inbox.receive(header);
  await eventually(() => expect(recordsOf()).toEqual([]));
  await eventually(() => expect(chat.incomingVideos.mediaV2Receives.size).toBe(0));
  expect([chat.messages[0]!.mediaV2?.state, shown.errors, device.removed]).toEqual(['final', [], []]);
});

/**
 * Fake time also moves along with real time, so waits that rest on setTimeout still end while a
 * test isn't advancing the clock itself.
 */
const stopClocks = () =>
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date', 'performance'], shouldAdvanceTime: true });

test.each([0, 10])('a video that broke off goes on by itself, its sender %i days ahead', async days => {
  stopClocks();
  const { chat, server, relay, header, upload, finish } = await start();
  // The clock is set back only after start has made the header: with 10 days that is 864,000,000
  // ms, and the device then lags behind its sender.
  vi.setSystemTime(Date.now() - days * 86_400_000);
  server.refusals.push(503, 503);
  await chat.inbox.receive(header);
  await eventually(() => expect(chat.messages[0]!.mediaDownload).toBe('failed'));
  upload(0, 1);
  finish();
  // Longer than the regular pause of 15 seconds between two looks at awaited videos, so the timer
  // alone has to resume it; no header is delivered again.
  await vi.advanceTimersByTimeAsync(20_000);
  vi.useRealTimers();
  await eventually(() => expect(relay.calls).toContain('acknowledge'));
  expect(chat.messages[0]!.mediaV2?.state).toBe('final');
});

// The last column is how many segment reads the relay may see during the first 200 seconds.
test.each([
  ['the disk is full', 'No space left on device', 1],
  ['its segments are damaged', 'Video segment authentication failed', 7],
])('when %s a video is not fetched without end, and people are told once', async (_, failure, attempts) => {
  stopClocks();
  const { chat, shown, device, relay, header, upload } = await start();
  const { accept } = device.runtime.receiver;
  device.runtime.receiver.accept = () => Promise.reject(new Error(failure));
  upload(0, 1);
  const isFull = attempts === 1;
  files.free = isFull ? plan.reservedBytes : files.free;
  // Its header comes again with each poll.
  const pass = async (seconds: number) => {
    // 200 seconds make 50 rounds of 4 seconds, so a receiver that tried again with each header
    // would read far more often than 1 or 7 times.
    for (let second = 0; second < seconds; second += 4) {
      await chat.inbox.receive(header);
      await vi.advanceTimersByTimeAsync(4000);
    }
  };
  await pass(200);
  // A full disk is reported in its own words, damaged segments in others.
  expect([relay.reads.length, shown.errors.length, shown.errors[0] === failure]).toEqual([attempts, 1, isFull]);
  expect([chat.messages[0]!.mediaDownload, device.removed]).toEqual(['failed', isFull ? [ID] : []]);

  // Space for three reservations and a working accept are enough: the video becomes playable
  // without the user asking for a retry.
  files.free = 3 * plan.reservedBytes;
  device.runtime.receiver.accept = accept;
  await pass(200);
  vi.useRealTimers();
  await eventually(() => expect(device.runtime.playableResource(ID)).toBeTruthy());
});

test.each(['deleted', 'cleared'] as const)('nothing is left of a video that comes in while it is %s', async how => {
  const { chat, shown, device, header, relay, upload } = await start();
  upload(0, 1);
  await chat.inbox.receive(header);
  // Waits until segments are stored and playable, so that the deletion really meets a receive
  // under way.
  await eventually(() => expect(device.runtime.playableResource(ID)).toBeTruthy());
  if (how === 'deleted') await chat.deleteMessages([{ id: ID, from: 'peer' }]);
  else await clearChat(chat);
  await eventually(() => expect(chat.incomingVideos.mediaV2Receives.size).toBe(0));
  expect([shown.messages, recordsOf(), await attachmentBlobs.keys('file:')]).toEqual([[], [], []]);
  // Compared as sets because the removal may be asked for more than once; what counts is that no
  // other transfer is touched.
  expect(new Set(device.removed)).toEqual(new Set([ID]));
  // Its header would come for ever, and its sender wait.
  const receipt = vi.spyOn(chat.receipts, 'confirm');
  await chat.inbox.receive(header);
  // Without a card, take confirms the receipt itself, as unread and not from a secure chat.
  expect(receipt.mock.calls).toEqual([[ID, false, false]]);
  expect([relay.calls, recordsOf(), shown]).toMatchObject([['acknowledge'], [], { messages: [], errors: [] }]);
});

test('without its module a device says so once, and fetches the video as soon as it can', async () => {
  const { chat, server, device, shown, header, relay, upload, finish } = await start();
  const { runtime } = device;
  device.runtime = undefined as never;
  upload(0, 1);
  finish();
  // Both polls leave the header unfinished, but unsupportedMediaV2 remembers the id, so the second
  // one raises no further error.
  for (let poll = 0; poll < 2; poll++) await chat.inbox.receive(header);
  expect(chat.messages).toMatchObject([{ mediaDownload: 'failed', mediaV2NativeOnly: true }]);
  expect(shown.errors).toHaveLength(1);
  device.runtime = runtime;
  // Called directly instead of waiting for the timer. It works from the journal that was stored
  // even while the module was absent.
  await chat.incomingVideos.reconcileMediaV2OpenCards(server as never);
  await eventually(() => expect(relay.calls).toContain('acknowledge'));
  // take drops this flag when it turns the failed card back to pending.
  expect(chat.messages[0]!.mediaV2NativeOnly).toBeUndefined();
});
