/*
 * Drives the calls of one chat from placing or ringing to their end, on a fake clock and with
 * recorded sessions in place of real connections. Tests build a chat with `startChat`, act on
 * `chat.calls`, and feed the contact's signals through `receivePacket`. They then compare the call
 * state with the packets that went out. Signal order matters throughout: many cases hold a promise
 * back so that an end, a close or a second call overtakes it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import { getIdentity, nativeProfile } from '@/core/crypto/profile/native-profile';
import type { PeerPacketType } from '@/core/crypto/sealed-packets';
import type { SessionDescription } from '@/model/calls/session-description';
import type { ServerClient } from '@/net/api/client/server-client';
import { newServer } from '../changes/peer-server.fixture';
import { idOf, newChat, newFriend } from '../conversation/conversation.fixture';
import { receivePacket } from '../reception/receive-packet';
import { chosen, describe, recordSessions } from './call-sessions.fixture';

/**
 * Far from the packet ids, which `startChat` counts up from `idOf(1)`, so a session and a packet
 * never share an id here.
 */
const SESSION = idOf(100);

beforeEach(async () => {
  resetDevice();
  await nativeProfile.initialize();
  // Comes after `initialize`, which therefore still runs on real timers.
  vi.useFakeTimers();
});

afterEach(() => void vi.useRealTimers());

async function startChat(server = newServer()) {
  recordSessions();
  const { chat, friend, identity, shown } = await newChat(server.friend);
  // Protocol 2 makes `start` pass true for `protocol === 2` to `connection.offer`. Single tests
  // replace one of these answers on `chat.server`.
  const calls = {
    callProtocol: async () => 2,
    iceServers: async () => [],
    getCallRouting: async () => ({ routing: 'relay' }),
    cancelWake: async () => {},
    nativeCallStatus: async () => ({ active: true }),
  };
  // A spread copy: replacing a method on `chat.server` leaves `server` itself as it was.
  chat.server = { ...server, ...calls } as unknown as ServerClient;
  let signals = 0;
  return {
    chat,
    shown,
    server,
    // Joins type and reason and drops a missing one: a hangup with reason `ended` reads "hangup
    // ended", one without a reason just "hangup".
    sent: () =>
      server.packets(identity.publicKey).map(({ type, data }) => [type, data.reason].filter(Boolean).join(' ')),
    // `age` moves the packet's time back by that many milliseconds; a negative one makes it newer
    // than now.
    receive: (type: PeerPacketType, data: object, age = 0) => {
      // A fresh id for each signal keeps a repeated one from passing for a packet that was already
      // received.
      const packet = friend.packet(identity.publicKey, type, { ...data }, idOf(++signals));
      return receivePacket(chat, { ...packet, time: packet.time - age });
    },
  };
}

type Started = Awaited<ReturnType<typeof startChat>>;

/**
 * Leaves the own call in `connecting`: offered and answered, but not yet heard.
 */
const answered = async ({ chat, receive }: Started) => {
  await chat.calls.start(true, SESSION);
  await receive('answer', describe('answer', SESSION));
};

// Columns: name, phase before the deadline, milliseconds until it, reason shown, packets sent, and
// how the call begins. An offer that is already 10,000 ms old rings for the remaining 35,000 of
// 45,000. `missed` goes out only from `calling`, since in `preparing` the peer has not heard of
// the call and in `connecting` they have answered.
test.each<[string, string, number, string, string[], (started: Started) => Promise<unknown>]>([
  [
    'is never prepared',
    'preparing',
    30_000,
    'Нет ответа',
    ['hangup ended'],
    async ({ chat }) => {
      chat.server!.iceServers = () => new Promise(() => {});
      // Not awaited, because `start` would hang on the promise that never settles and the clock
      // would never be moved.
      void chat.calls.start(true, SESSION);
    },
  ],
  [
    'nobody answers',
    'calling',
    45_000,
    'Нет ответа',
    ['offer', 'hangup ended', 'missed'],
    ({ chat }) => chat.calls.start(true, SESSION),
  ],
  ['finds no path', 'connecting', 30_000, 'Нет ответа', ['offer', 'hangup ended'], answered],
  [
    'nobody hears',
    'incoming',
    35_000,
    'Пропущенный звонок',
    ['ringing', 'hangup declined'],
    ({ receive }) => receive('offer', describe('offer', SESSION), 10_000),
  ],
])('a call that %s ends by itself', async (_what, phase, after, reason, packets, begin) => {
  const started = await startChat();
  await begin(started);
  // Stops one millisecond short, so that the next step proves the exact deadline: 29,999 still
  // prepares, 30,000 has ended.
  await vi.advanceTimersByTimeAsync(after - 1);
  expect(started.chat.calls.call.phase).toBe(phase);
  await vi.advanceTimersByTimeAsync(1);
  expect(started.chat.calls.call).toMatchObject({ phase: 'ended', session: SESSION, reason });
  expect(started.sent()).toEqual(packets);
  expect(started.chat.calls.peerSession).toBeUndefined();
});

test('hanging up ends the call at once, also where the peer cannot be told', async () => {
  const { chat, server } = await startChat();
  await chat.calls.start(true, SESSION);
  server.refuses = () => {
    throw new Error('No network');
  };
  // Read after `start`, so that its own requests don't count below.
  const { calls } = server;
  // Not awaited yet: `finish` runs before the first await in `hangup`, so the call must be over
  // while the packet is still failing.
  const hangup = chat.calls.hangup();
  expect(chat.calls.call).toMatchObject({ phase: 'ended', endReason: 'cancelled' });
  await expect(hangup).rejects.toThrow('No network');
  // The missed call is told of all the same.
  expect(server.calls - calls).toBe(2);
});

test('what an ended call still brings changes nothing of the next one', async () => {
  const { chat, sent, receive } = await startChat();
  let finish = (_offer: SessionDescription) => {};
  const late = new Promise<SessionDescription>(resolve => {
    finish = resolve;
  });
  const opened = recordSessions(({ offer }) => offer.mockReturnValueOnce(late));
  const starting = chat.calls.start(true, SESSION);
  // `start` waits for the server before it opens a session. Hanging up earlier would not test an
  // offer that is still being made.
  await vi.waitFor(() => expect(opened).toHaveLength(1));
  await chat.calls.hangup();
  recordSessions();
  await chat.calls.start(true, idOf(101));
  // `setCall` replaces the object, so the identity check at the end shows that no late event has
  // set the call again, not even to equal values.
  const { call } = chat.calls;
  // The first `start` resumes here, finds that `epoch` has moved on, and returns without sending
  // its offer.
  finish(describe('offer', SESSION));
  await starting;
  const { connected, ended, microphone } = opened[0]!.callbacks;
  connected();
  microphone('muted');
  ended('Late');
  expect(await receive('hangup', { session: SESSION })).toBe(false);
  expect(chat.calls.call).toBe(call);
  expect(sent()).toEqual(['hangup ended', 'offer']);
});

// `endOf` shows the failure's own text only for a call with video; a voice call gets the usual
// sentence.
test.each([
  [false, 'Не удалось начать звонок. Попробуйте снова.'],
  [true, 'Разрешите доступ к камере в настройках устройства.'],
])('a call that cannot start says what the user can do about it (video: %s)', async (video, reason) => {
  const { chat, sent } = await startChat();
  const refusal = new Error('Разрешите доступ к камере в настройках устройства.');
  recordSessions(({ offer }) => offer.mockRejectedValue(refusal));
  await expect(chat.calls.start(true, SESSION, video)).rejects.toThrow(refusal);
  expect(chat.calls.call).toMatchObject({ phase: 'ended', reason });
  // The offer failed before anything was sent, so there is no call to take back at the peer.
  expect(sent()).toEqual([]);
});

test('signals count in the order in which they were meant, and only once', async () => {
  const { chat, receive } = await startChat();
  const sessions = recordSessions();
  const candidate = { session: SESSION, generation: 0, kind: 'candidate', sequence: 0, ufrag: 'u', candidate: null };
  // Faster than the offer that they belong to.
  expect(await receive('ice', candidate)).toBe(false);
  // It is offered again as long as it rings.
  expect(await receive('offer', describe('offer', SESSION, true))).toBe(false);
  expect(await receive('ice', candidate)).toBe(false);
  // No session is open while it rings, so the choice is kept in `localMuted` until `accept` opens
  // one.
  chat.calls.mute(true);
  await chat.calls.accept({ session: SESSION });
  expect(sessions[0]!.mute).toHaveBeenCalledWith(true);
  expect(await receive('ice', candidate)).toBe(true);
  expect(sessions[0]!.receiveIce).toHaveBeenCalledWith(candidate);

  const state = { session: SESSION, microphone: 'ready', background: false, camera: 'on' };
  // Only sequence 2 counts: 1 is older than what was received, and 3 is newer but names a
  // microphone state that isn't accepted.
  await receive('media', { ...state, sequence: 2 });
  await receive('media', { ...state, sequence: 1, microphone: 'muted' });
  await receive('media', { ...state, sequence: 3, microphone: 'unknown' });
  expect(chat.calls.call).toMatchObject({ peerMicrophone: 'ready', peerBackground: false, peerCamera: 'on' });
});

test('an answer that does not fit ends the call on both sides', async () => {
  const { chat, receive, sent, shown } = await startChat();
  recordSessions(({ applyAnswer }) =>
    applyAnswer.mockRejectedValue(new Error('Ответ относится к другому соединению.')),
  );
  await chat.calls.start(true, SESSION);
  expect(await receive('answer', describe('answer', SESSION))).toBe(true);
  expect(chat.calls.call).toMatchObject({ phase: 'ended', reason: 'Ответ относится к другому соединению.' });
  expect(shown.errors).toEqual(['Ответ относится к другому соединению.']);
  expect(sent()).toEqual(['offer', 'hangup']);
});

test('a chat that closes while the server is asked for a call tells of none', async () => {
  const { chat, receive } = await startChat();
  chat.server!.nativeCallStatus = async () => ({ active: false });
  // Left pending, so that the chat closes before the server's answer is taken up.
  const received = receive('offer', describe('offer', SESSION));
  chat.close();
  expect(await received).toBe(false);
  expect(chat.hooks.missed).not.toHaveBeenCalled();
});

test('whoever keeps the own call says so only once that has been offered', async () => {
  const { publicKey } = await getIdentity();
  let friend = newFriend();
  // When both call at once, the order of the two public keys decides. Friends are drawn until
  // theirs is not the lower one, which keeps the own call.
  while (friend.key < publicKey) friend = newFriend();
  const { chat, receive, sent } = await startChat(newServer(friend));
  const starting = chat.calls.start(true, SESSION);
  // Otherwise the other one would hear “busy” before it rings.
  expect(await receive('offer', describe('offer', idOf(101)))).toBe(false);
  await starting;
  expect(await receive('offer', describe('offer', idOf(101)))).toBe(true);
  expect(sent()).toEqual(['offer', 'hangup busy']);
  expect(chat.calls.call).toMatchObject({ phase: 'calling', session: SESSION });
});

test('a call that was given up and comes late does not end the one that rings', async () => {
  const { chat, receive } = await startChat();
  await receive('offer', describe('offer', idOf(101)));
  // Placed 5,000 ms before the one that rings, so it is passed over; the one below is 5,000 ms
  // newer and takes its place.
  await receive('offer', describe('offer', SESSION), 5000);
  expect(chat.calls.call).toMatchObject({ phase: 'incoming', session: idOf(101) });
  await receive('offer', describe('offer', idOf(102)), -5000);
  expect(chat.calls.call).toMatchObject({ phase: 'incoming', session: idOf(102) });
});

test.each(['busy', 'declined'])(
  'a call that one device of the contact has answered outlives that another one says: %s',
  async reason => {
    const started = await startChat();
    await answered(started);
    await started.receive('hangup', { session: SESSION, reason });
    expect(started.chat.calls.call.phase).toBe('connecting');
  },
);

test('whoever answers right after another device of theirs was busy hears that the call is over', async () => {
  const { chat, receive, sent } = await startChat();
  await chat.calls.start(true, SESSION);
  await receive('hangup', { session: SESSION, reason: 'busy' });
  // The busy signal has already ended the call here, so the late answer is met with a plain hangup
  // instead of a connection.
  expect(await receive('answer', describe('answer', SESSION))).toBe(true);
  expect(sent()).toEqual(['offer', 'hangup']);
});

test.each([
  [true, 'incoming', 101],
  [false, 'calling', 100],
])('the own call makes way for one of the contact only while that is on (%s)', async (active, phase, session) => {
  const { publicKey } = await getIdentity();
  let friend = newFriend();
  // The opposite key order to the test above: the own call is the one to yield, but only if the
  // server says that the contact's call is still active.
  while (friend.key > publicKey) friend = newFriend();
  const { chat, receive } = await startChat(newServer(friend));
  chat.server!.nativeCallStatus = async () => ({ active });
  await chat.calls.start(true, SESSION);
  await receive('offer', describe('offer', idOf(101)));
  expect(chat.calls.call).toMatchObject({ phase, session: idOf(session) });
});

test('a new choice of quality reaches the running call, and no other one', async () => {
  const { chat } = await startChat();
  const sessions = recordSessions();
  await chat.calls.start(true, SESSION);
  const { setQuality } = sessions[0]!;
  chosen.changes.notify();
  chosen.voice.ceiling = 48;
  chosen.changes.notify();
  // `disconnect` runs `cleanupQuality`, so the ceiling of 64 set afterwards never reaches this
  // session; only 24 and 48 do.
  await chat.calls.hangup();
  chosen.voice.ceiling = 64;
  chosen.changes.notify();
  expect(setQuality.mock.calls).toEqual([
    ['auto', undefined, 24],
    ['auto', undefined, 48],
  ]);
});
