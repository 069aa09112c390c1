/*
 * Runs personal chats against a local server whose answers each test sets, and checks both what
 * reaches the server and what the chat shows. For the way out, a packet from `chat.packet` goes
 * through `chat.transmit`, and `sent` reads the recorded request bodies. For the way in, a friend
 * from the fixture seals an envelope, `chat.inbox.receive` takes it, and the tests look at the
 * shown messages and at the acknowledgements. Somebody new signs in and a new server starts before
 * each test, so that the counts of requests begin at zero.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { PeerPacketType } from '@/core/crypto/sealed-packets';
import { createSharedLocation } from '@/model/messages/live-location';
import { provideNativeModule } from '@/native/find-module.memory';
import { type FaultyServer, neverAnswers, replies, startFaultyServer } from '@/net/test-server/faulty-server';
import { signInSomebodyNew } from '@/net/test-server/signed-in-client';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { legacySecureRecoveryCount } from '@/secure/protocol/journals/legacy-inbox-review';
import { idOf, newChat, newFriend, text } from '../conversation/conversation.fixture';
import type { ConversationHooks } from '../conversation/hooks';

let server: FaultyServer;

beforeEach(async () => {
  await signInSomebodyNew();
  // The store outlives a test: a hook that throws and was left behind by a failed test would break
  // the writes of the next one.
  keyValueStore.beforeWrite = undefined;
  server = await startFaultyServer(replies({ ok: true, items: [] }));
});

afterEach(() => server.close());

async function connectedChat(hooks: Partial<ConversationHooks> = {}) {
  const given = await newChat(newFriend(), hooks);
  await given.chat.load();
  // With these arguments the tests hand envelopes to the inbox themselves. The last test passes
  // only the address, and there the chat fetches them from the server.
  await given.chat.connectServer(server.url, '', true);
  return given;
}

/**
 * Counts requests, not packets: a packet that is tried three times gives three entries.
 */
const sent = (path = '/api/envelope') =>
  server.requests.filter(request => request.path === path).map(({ body }) => JSON.parse(String(body)));

test('a message that is sent again is the same to the last byte, and the peer can read it', async () => {
  const { chat, friend, identity } = await connectedChat();
  const packet = chat.packet('text', { text: 'Hello' });
  // The text of the error in the answer is what `transmit` rejects with.
  server.answer(replies({ error: 'Busy' }, 500));
  await expect(chat.transmit(packet)).rejects.toThrow('Busy');
  server.answer(replies({ ok: true }));
  await chat.transmit(packet);
  const [first, ...others] = sent();
  // Without this the loop below could pass with nothing to compare. The exact number is left open,
  // as `transmit` may try more than once by itself.
  expect(others.length).toBeGreaterThan(0);
  // The nonce and the ciphertext are compared too, so the repeat has to be the envelope that was
  // sealed first, not the packet sealed anew.
  for (const other of others) expect(other).toEqual(first);
  expect(first).toMatchObject({ recipient: friend.key, id: packet.id, kind: 'message', wake: 'message' });
  expect(friend.open(first, identity.publicKey)).toEqual(packet);
});

const session = idOf(5);
/**
 * Four characters of base64 without padding are three bytes, so `bytes` agrees with the data.
 */
const voice = { mime: 'audio/mp4', duration: 1, bytes: 3, base64: 'AAAA' };

// The last column names only what differs from an ordinary text: kind "message", content type
// "text", no `wake`. So a text that carries nothing but a profile cover wakes nobody, a receipt
// with a contact profile counts as a "profile", and an offer wakes as a "call" only with `voice:
// true`.
test.each<[PeerPacketType, object, object]>([
  ['text', { text: '', profileCover: { revision: idOf(1), updatedAt: 1 } }, { contentType: 'text' }],
  ['voice', { voice }, { contentType: 'voice', wake: 'message' }],
  ['social', { mode: 'together', voice }, { contentType: 'voice', wake: 'message' }],
  ['social', { mode: 'support', attachment: {}, voice }, { contentType: 'attachment' }],
  ['receipt', { messageId: idOf(1), status: 'read' }, { contentType: 'text' }],
  ['receipt', { messageId: idOf(1), contactProfile: {} }, { contentType: 'profile' }],
  ['missed', { session }, { kind: 'signal', callLog: true, callSession: session }],
  ['ringing', { session }, { kind: 'signal' }],
  ['offer', { session, voice: true }, { kind: 'signal', wake: 'call' }],
  ['offer', { session }, { kind: 'signal', wake: 'message' }],
])('a packet "%s" of %j goes out as it should', async (type, data, expected) => {
  const { chat } = await connectedChat();
  await chat.transmit(chat.packet(type, { ...data }));
  // These four differ from run to run. What is left is compared as a whole, so a `wake` or a
  // `callLog` that isn't expected fails the test.
  const [{ recipient: _, id: __, nonce: ___, ciphertext: ____, ...envelope }] = sent();
  expect(envelope).toEqual({ kind: 'message', contentType: 'text', ...expected });
});

test('nothing leaves for another chat, from a closed one, or without a server', async () => {
  const { chat } = await connectedChat();
  const packet = chat.packet('text', { text: 'Hello' });
  // As long as a real key, but not the friend's.
  await expect(chat.transmit({ ...packet, to: 'a'.repeat(64) })).rejects.toThrow('Неверный контекст отправки.');
  // The chat is still open here: a signal that is aborted already has the same effect as closing
  // it.
  await expect(chat.transmit(packet, AbortSignal.abort())).rejects.toThrow('Диалог закрыт.');
  chat.close();
  await expect(chat.transmit(packet)).rejects.toThrow('Диалог закрыт.');
  const { chat: offline } = await newChat();
  await expect(offline.transmit(offline.packet('text', { text: 'Hello' }))).rejects.toThrow('Сначала подключите VPS.');
  await expect(offline.importCode('A1B2')).rejects.toThrow('Прямые соединения отключены.');
  // Looks back on all the attempts above: each was refused before a request was made, not after.
  expect(sent()).toEqual([]);
});

test('no position of a live location leaves after its stop', async () => {
  const { chat } = await connectedChat();
  const now = Date.now();
  const location = createSharedLocation({ latitude: 1, longitude: 2, accuracy: 3, updatedAt: now }, 60_000, now);
  const stopped = { ...location, stoppedAt: now, sequence: 1 };
  // The id of the shared message is the `messageId` of its moves, and that is how one stop covers
  // both.
  const share = () => chat.transmit(chat.packet('text', { text: 'Here', location }, idOf(1)));
  const move = () => chat.transmit(chat.packet('location', { messageId: idOf(1), location }));

  // First the stop is known in memory only.
  chat.locations.immediateLocationStops.set(idOf(1), { ...location, stoppedAt: now, sequence: 1 });
  // Resolves although nothing leaves: a position that comes too late is dropped without an error.
  await move();
  // From here on only the stored stop can hold the positions back.
  chat.locations.immediateLocationStops.clear();
  await chat.locations.persistLocationStops([text(1, { location: stopped })]);
  await share();
  await move();
  expect(sent()).toEqual([]);
  // The same id again, but this location says itself that it has stopped. It has to get through,
  // or the peer would never learn of the stop.
  await chat.transmit(chat.packet('text', { text: 'Here', location: stopped }, idOf(1)));
  expect(sent()).toHaveLength(1);
});

test('an envelope is stored once however often it comes, and acknowledged only when it is stored', async () => {
  const processed = vi.fn();
  const { chat, friend, identity, shown } = await connectedChat({ processed });
  const envelope = friend.envelope(friend.packet(identity.publicKey, 'text', { text: 'Hello' }));
  // Makes the write itself fail, after the envelope has been found good.
  keyValueStore.beforeWrite = () => {
    throw new Error('The disk is full');
  };
  await expect(chat.inbox.receive(envelope)).rejects.toThrow('The disk is full');
  keyValueStore.beforeWrite = undefined;
  // An acknowledgement here would lose the message: the server would take it as delivered while
  // this device has nothing.
  expect(sent('/api/ack')).toEqual([]);
  expect(processed).not.toHaveBeenCalled();

  // Two at the same moment, then one when the message is stored: neither a race nor a late repeat
  // may show it twice.
  await Promise.all([chat.inbox.receive(envelope), chat.inbox.receive(envelope)]);
  await chat.inbox.receive(envelope);
  expect(shown.messages.map(message => message.text)).toEqual(['Hello']);
  expect(processed).toHaveBeenCalledWith(envelope.id);
  // Only the first acknowledgement is looked at, since repeats may be acknowledged again.
  expect(sent('/api/ack')[0]).toMatchObject({ items: [{ sender: friend.key, id: envelope.id }] });
});

test('an envelope that is not for now, or not what it says, stays at the server', async () => {
  let isReady = false;
  const { chat, friend, identity, shown } = await connectedChat({ canReceiveMessage: () => isReady });
  const envelope = friend.envelope(friend.packet(identity.publicKey, 'text', { text: 'Hello' }));
  // Not an error: while the hook says no, the envelope is passed over quietly. The same goes for
  // one from another sender below.
  await chat.inbox.receive(envelope);
  isReady = true;
  await chat.inbox.receive({ ...envelope, sender: 'a'.repeat(64) });
  const ofGroup = friend.envelope(friend.packet(identity.publicKey, 'text', { text: 'Hello all', groupId: idOf(3) }));
  // In turn: an id that differs from the sealed one, a kind that doesn't fit the packet, and a
  // packet for a group in a personal chat.
  for (const wrong of [{ ...envelope, id: idOf(2) }, { ...envelope, kind: 'signal' as const }, ofGroup]) {
    await expect(chat.inbox.receive(wrong)).rejects.toThrow('Сервер вернул несовпадающие данные');
  }
  const stranger = newFriend();
  const forged = stranger.envelope({ ...stranger.packet(identity.publicKey, 'text', { text: 'Forged' }) });
  // With the friend's key as its sender it belongs to this chat, but it was sealed with the
  // stranger's, and opening it shows that.
  await expect(chat.inbox.receive({ ...forged, sender: friend.key })).rejects.toThrow('Проверка подлинности');
  expect(shown.messages).toEqual([]);
  expect(sent('/api/ack')).toEqual([]);
});

test('what comes in the ordinary way for a chat that has become a secure one is kept apart, unless it is there already', async () => {
  const { chat, friend, identity, shown } = await connectedChat();
  const early = friend.envelope(friend.packet(identity.publicKey, 'text', { text: 'Early' }, idOf(7)));
  await chat.inbox.receive(early);
  // Has the id of the message that is stored already, but is another packet. Sharing an id isn't
  // enough to be let through.
  const deletion = friend.envelope(friend.packet(identity.publicKey, 'receipt', { messageId: idOf(7) }, idOf(7)));
  const status = {
    instance: idOf(1),
    revision: 1,
    ready: true,
    fences: [],
    authorities: [],
    upgradedPeers: [friend.key],
  };
  // Comes after "Early" was received, so that one message was stored before the peer counts as
  // upgraded.
  provideNativeModule('RivuSecureMessaging', {
    status: async (owner: string) => JSON.stringify({ owner, ...status }),
  });
  const envelope = friend.envelope(friend.packet(identity.publicKey, 'text', { text: 'Late' }));
  // Refused both times, but kept once: the count below is 1, not 2.
  for (let time = 0; time < 2; time++) {
    await expect(chat.inbox.receive(envelope)).rejects.toThrow('Старый способ отправки отключён.');
  }
  // Forty zero bytes can't be opened. This fails as not authentic before it could be kept, so it
  // doesn't add to the count.
  await expect(chat.inbox.receive({ ...envelope, ciphertext: '00'.repeat(40) })).rejects.toThrow(
    'Проверка подлинности',
  );
  expect(await legacySecureRecoveryCount(identity.publicKey)).toBe(1);
  await expect(chat.inbox.receive(deletion)).rejects.toThrow('Старый способ отправки отключён.');
  // Registered for the whole process: if it stayed, the chats of the next tests would meet it too.
  provideNativeModule('RivuSecureMessaging', null);
  expect(shown.messages.map(({ text }) => text)).toEqual(['Early']);
  // The one for "Early". What is kept apart isn't acknowledged.
  expect(sent('/api/ack')).toHaveLength(1);
});

test('texts that the user is waiting for do not wait for the server, nor for the positions before them', async () => {
  const { chat, friend, identity, shown } = await connectedChat();
  const now = Date.now();
  const place = { latitude: 55, longitude: 37, accuracy: 5, updatedAt: now };
  const moved = { messageId: idOf(1), location: createSharedLocation(place, 3_600_000, now) };
  const envelopes = [1, 2, 3, 4, 5].map(number => {
    // The second is a move of the location of message 1, not a message of its own.
    const [type, data] = number === 2 ? (['location', moved] as const) : (['text', { text: `${number}` }] as const);
    return friend.envelope(friend.packet(identity.publicKey, type, data, idOf(number)));
  });
  // Whatever waits for an acknowledgement hangs from here on, so the loop below ends only if
  // `receive` doesn't wait.
  server.answer(neverAnswers);
  for (const envelope of envelopes.slice(0, 4)) await chat.inbox.receive(envelope, { fastAck: true });
  // Texts 1, 3 and 4. All four envelopes are unconfirmed, the move included.
  expect(shown.messages).toHaveLength(3);
  expect(chat.inbox.unconfirmed.size).toBe(4);
  // Too many are under way: this one takes its time.
  const last = chat.inbox.receive(envelopes[4]!, { fastAck: true });
  // The third argument of `setTimeout` is handed to `resolve`: the race gives false if nothing has
  // happened after 50 ms.
  const isDone = await Promise.race([last.then(() => true), new Promise(resolve => setTimeout(resolve, 50, false))]);
  expect(isDone).toBe(false);
  // The server will never answer, so only closing the chat can end the wait.
  chat.close();
  await expect(last).rejects.toThrow();
});

test('the own profile is announced once, and again without its photo when the peer has been away', async () => {
  // Only the clock is faked. Real timers keep the requests going.
  vi.useFakeTimers({ toFake: ['Date'] });
  const { chat, friend, identity } = await connectedChat();
  const profile = { name: 'Anna', revision: 1, previousNames: [], photo: 'data:image/png;base64,AAAA' };
  // Moves the clock on first, then returns how many envelopes this one call has sent.
  const announce = async (isOnline: boolean, seconds: number) => {
    vi.setSystemTime(Date.now() + seconds * 1000);
    const before = sent().length;
    await chat.announceProfile(profile, isOnline);
    return sent().length - before;
  };
  expect(await announce(true, 0)).toBe(1);
  expect(await announce(true, 60)).toBe(0);
  expect(await announce(false, 0)).toBe(0);
  // The peer was away and is back a minute after the first announcement, so it goes out again. The
  // next return comes only 10 seconds after this one and sends nothing.
  expect(await announce(true, 0)).toBe(1);
  expect(await announce(false, 0)).toBe(0);
  expect(await announce(true, 10)).toBe(0);
  vi.useRealTimers();
  const { photo, ...words } = profile;
  const told = sent().map(box => friend.open(box, identity.publicKey).data.contactProfile);
  expect(told).toEqual([{ ...words, photo }, words]);
});

test('the own profile does not leave again and again for somebody who is no contact, and leaves whole for one', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const { chat, friend, identity } = await connectedChat();
  const profile = { name: 'Anna', revision: 1, previousNames: [], photo: 'data:image/png;base64,AAAA' };
  // The last number is the total so far. After 503 the next call tries again (1 to 2), after 409 a
  // call for an absent peer sends nothing (2 stays 2), and once the peer is online it goes out
  // (3).
  for (const [status, isOnline, requests] of [
    [503, false, 1],
    [409, false, 2],
    [409, false, 2],
    [200, true, 3],
  ] as const) {
    server.answer(replies(status === 200 ? { ok: true } : { error: 'No' }, status));
    // A refusal may reject. What counts here is the number of requests.
    await chat.announceProfile(profile, isOnline).catch(() => {});
    expect(sent()).toHaveLength(requests);
    vi.setSystemTime(Date.now() + 60_000);
  }
  vi.useRealTimers();
  // With the photo: no earlier attempt was accepted, so this is the first announcement and not a
  // repeat.
  expect(friend.open(sent().at(-1), identity.publicKey).data.contactProfile).toEqual(profile);
});

test('a chat without a hub reads its own part of the inbox, and one bad item holds back nothing', async () => {
  const { chat, friend, identity, shown } = await newChat();
  const [bad, good] = [1, 2].map(number =>
    friend.envelope(friend.packet(identity.publicKey, 'text', { text: `${number}` }, idOf(number))),
  );
  await chat.load();
  // The first item has another nonce than it was sealed with, so it can't be opened. It stands
  // first to show that the second is still reached.
  server.answer(replies({ ok: true, items: [{ ...bad, nonce: '0'.repeat(48) }, good] }));
  await chat.connectServer(server.url);
  // The inbox is read in the background, and may not be done when `connectServer` resolves.
  await vi.waitFor(() => expect(shown.messages.map(message => message.text)).toEqual(['2']));
  expect(shown.errors[0]).toContain('Проверка подлинности');
  chat.close();
});
