/*
 * Runs a messenger hub against a test server and checks which requests its polls make, how often,
 * and in what order texts and call signals are taken in. `connectedHub` gives the hub together
 * with friends who write through the server; where a test calls `start` and `settled` before it
 * sets its spies, the requests of the first poll stay out of the count. Spies sit on the
 * prototypes of `ServerClient` and `ConversationInbox`, so they catch the calls of whatever
 * instance the hub uses. Time is moved by backdating the last inbox reading or by shifting
 * `Date.now`, and slowness is played by answers that are held back.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { raceAbort } from '@/basics/abort';
import { ServerClient } from '@/net/api/client/server-client';
import { freePort } from '@/net/test-server/free-port';
import { appState } from '@/platform/app-state.memory';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { steadyTimers } from '@/platform/steady-timers.memory';
import { startServer } from '../../../../server/start';
import { randomHex, someBox } from '../../../../server/testing/test-person';
import type { Messenger } from '../messenger/messenger';
import { ConversationInbox } from '../reception/inbox';
import { connectedHub, type Friend, settled } from './hub.fixture';

/** As if the hub had last read its inbox so long ago. */
const readInboxAgo = ({ timetable }: Messenger, milliseconds: number) =>
  timetable.noteInbox(timetable.inboxRevision, Date.now() - milliseconds);

/**
 * The rtpmap line ties payload 111 of the audio section to Opus at 48 kHz with two channels.
 * Session descriptions end each line with CRLF, the last one too.
 */
const SOUND = 'v=0\r\nm=audio 9 UDP/TLS/RTP/SAVPF 111\r\na=rtpmap:111 OPUS/48000/2\r\n';

test('a poll in which nothing has changed reads nothing from the disk and draws nothing', async () => {
  const { hub, friends, changed } = await connectedHub(['Boris', 'Vera']);
  // Written before the start, so that the first poll has something to take in and to acknowledge.
  await friends[0]!.write('Hello');
  const requests = vi.spyOn(ServerClient.prototype, 'request');
  await hub.start();
  await settled(hub);
  // The acknowledgement leaves on its own time. Were it not awaited here, it could turn up among
  // the requests counted below.
  await vi.waitFor(() => expect(requests.mock.calls.map(([path]) => path)).toContain('/api/ack'));
  // Kept to compare by identity at the end: an equal but new object would mean that the poll
  // replaced what hadn't changed.
  const presence = hub.presence.get(friends[0]!.key);

  // What has happened until now is drawn first, by the poll that may still run, too.
  await hub.poll();
  changed.mockClear();
  // A redraw that is still due would spoil the count. Asking for one and waiting until it has come
  // empties the queue before the mock is cleared for good.
  hub.emitSoon();
  await vi.waitFor(() => expect(changed).toHaveBeenCalled());
  changed.mockClear();
  const reads = (['getItem', 'multiGet', 'getKeys', 'getAllKeys', 'write'] as const).map(name =>
    vi.spyOn(keyValueStore, name),
  );
  requests.mockClear();
  hub.timetable.askAgain();
  await hub.poll();
  // `toEqual` fixes the number and the order, so a fourth request would fail the test as well.
  // Only the inbox path is matched in part, as the device in its query differs from run to run.
  expect(requests.mock.calls.map(([path]) => path)).toEqual([
    expect.stringContaining('/api/inbox?device='),
    '/api/presence',
    '/api/contacts/removals?include=blocks',
  ]);
  for (const read of reads) expect(read).not.toHaveBeenCalled();
  expect(changed).not.toHaveBeenCalled();
  expect(hub.presence.get(friends[0]!.key)).toBe(presence);
});

test('out of sight the server is asked for news once a minute, as long as it tells of them by itself', async () => {
  const { hub } = await connectedHub(['Boris']);
  await hub.start();
  await settled(hub);
  appState.change('background');
  // The state of the app belongs to the module and not to this hub, so it would otherwise stay in
  // the background for the tests that follow.
  onTestFinished(() => appState.change('active'));
  const requests = vi.spyOn(ServerClient.prototype, 'request');
  // Presence is made due each time, so a poll has at least one question to ask. The age of the
  // last inbox reading then decides whether the other two join it. Queries are cut off, as only
  // the paths matter.
  const questionsAfter = async (milliseconds: number) => {
    requests.mockClear();
    hub.timetable.askForPresence();
    readInboxAgo(hub, milliseconds);
    await hub.poll();
    return requests.mock.calls.map(([path]) => path.split('?')[0]);
  };
  // 50 seconds are short of the minute, so presence is asked for alone; at 60 seconds the inbox
  // and the removals are due as well.
  expect(await questionsAfter(50_000)).toEqual(['/api/presence']);
  const all = ['/api/inbox', '/api/presence', '/api/contacts/removals'];
  expect(await questionsAfter(60_000)).toEqual(all);
  // Once the server no longer announces news by itself, the long pause would hide them: 3 seconds
  // are then enough for a full round, even in the background.
  hub.eventsReady = false;
  expect(await questionsAfter(3000)).toEqual(all);
});

test('what comes while a poll ends reaches a phone in the pocket, whose timers stand still', async () => {
  const { hub } = await connectedHub(['Boris']);
  await hub.start();
  await settled(hub);
  // No callback given to these timers is ever run, so a second reading can't come from one of
  // them. The function returned stands in for the one that cancels a timer.
  vi.spyOn(steadyTimers, 'after').mockReturnValue(() => {});
  // Puts the news into the poll itself, at a step where its own inbox reading may be over. It
  // happens once, or each poll would call for another without end.
  vi.spyOn(hub, 'drainCandidateAcks').mockImplementationOnce(async () => hub.wakeInbox());
  const requests = vi.spyOn(ServerClient.prototype, 'request');
  hub.timetable.askAgain();
  await hub.poll();
  const isInbox = ([path]: [path: string, ...unknown[]]) => path.startsWith('/api/inbox');
  // One reading belongs to the poll above, the other to the news that came during it.
  await vi.waitFor(() => expect(requests.mock.calls.filter(isInbox)).toHaveLength(2));
});

test('what has piled up comes in order and once, without a storm of redraws and sounds', async () => {
  const { hub, friends, changed, sound } = await connectedHub(['Boris', 'Vera']);
  const [boris, vera] = friends as [Friend, Friend];
  const written = Array.from({ length: 60 }, (_, number) => String(number));
  // Each round waits until the server has both messages, which fixes the order within a chat, '0'
  // to '59', while the two chats come interleaved.
  for (const text of written) await Promise.all([boris.write(text), vera.write(text)]);
  const requests = vi.spyOn(ServerClient.prototype, 'request');
  const begun = Date.now();
  await hub.start();
  await vi.waitFor(() => {
    expect(boris.texts(hub)).toEqual(written);
    expect(vera.texts(hub)).toEqual(written);
  });
  // The limits below grow with the time taken, so that a slow machine doesn't fail them. After 2
  // seconds fewer than 15 + 20 = 35 redraws and fewer than 2 + 2 = 4 sounds are allowed for 120
  // messages.
  const passed = Date.now() - begun;
  // The chats that were loaded, and after that ten redraws in a second.
  expect(changed.mock.calls.length).toBeLessThan(15 + passed / 100);
  expect(sound.mock.calls.length).toBeLessThan(2 + passed / 1000);
  const count = (path: string) => requests.mock.calls.filter(([asked]) => asked === path).length;
  // 60 messages from each of two friends make 120 acknowledgements. A higher number would mean
  // that some message was acknowledged twice.
  await vi.waitFor(() => expect(count('/api/ack')).toBe(120));
  expect(count('/api/inbox')).toBeLessThan(12);
});

test('a contact who sends nonsense, and one whose history is damaged, hold up nobody', async () => {
  const { hub, friends, me } = await connectedHub(['Boris', 'Vera', 'Gleb']);
  const [boris, vera, gleb] = friends as [Friend, Friend, Friend];
  // Has to be in the store before the hub starts, because the chat with Vera reads its history
  // from there when it is opened.
  await keyValueStore.setItem(`roda.history.v1:${me.key}:${vera.key}:vps-relay`, 'damaged');
  for (let count = 0; count < 10; count++) {
    // Three kinds of nonsense per round: a box under a random id, a text whose content is a
    // number, and a part of a file without any fields. Vera's message is sound, but her history
    // isn't.
    await boris.post(randomHex(32), someBox());
    await boris.send('text', { text: 5 });
    await boris.send('file-part', {});
    await vera.write('Can you read me?');
  }
  await boris.write('Sorry');
  await gleb.write('Hello');
  await hub.start();
  // Compared as whole lists, so nothing of the thirty pieces of nonsense may show up as a text
  // beside the one real message.
  await vi.waitFor(() => expect([gleb.texts(hub), boris.texts(hub)]).toEqual([['Hello'], ['Sorry']]));
  expect(hub.server).toBe('online');
  expect(vera.dialog(hub).error).not.toBe('');
  // It waits until the chat can be opened.
  expect(
    (await me.get('/api/inbox')).body.items.filter((item: { sender: string }) => item.sender === vera.key),
  ).toHaveLength(10);
});

test('something large that no device can read is not fetched every few seconds, and news come all the same', async () => {
  const { hub, friends } = await connectedHub(['Boris']);
  const boris = friends[0]!;
  // A million hexadecimal digits, which is half a million bytes once decoded: dear to fetch again
  // with every poll.
  await boris.post(randomHex(32), { nonce: randomHex(48), ciphertext: 'ab'.repeat(500_000) });
  await hub.start();
  await settled(hub);
  // Two more polls meet the same item, so that the hub has seen more than once that it stays
  // unread.
  for (let count = 0; count < 2; count++) {
    hub.timetable.askAgain();
    await hub.poll();
  }
  const isDueAfter = (milliseconds: number) => {
    readInboxAgo(hub, milliseconds);
    return hub.inboxDue();
  };
  // Ten seconds after a reading the inbox isn't due, after two minutes it is. The next test shows
  // the contrary case: with a message that merely waits for another, ten seconds are enough.
  expect([10_000, 120_000].map(isDueAfter)).toEqual([false, true]);
  await boris.write('Hello');
  await vi.waitFor(() => expect(boris.texts(hub)).toEqual(['Hello']));
});

test('what has to wait for another message is looked for again soon, however much came with it', async () => {
  const { hub, friends } = await connectedHub(['Boris']);
  const boris = friends[0]!;
  await hub.start();
  await settled(hub);
  // A gate: whatever is received stops at `isBusy` until `goOn` is called. The empty function only
  // satisfies the compiler until the promise has set the real one.
  let goOn = () => {};
  const isBusy = new Promise<void>(resolve => {
    goOn = resolve;
  });
  // Taken before the spy replaces it; fetched afterwards, it would be the spy itself and call
  // itself without end.
  const { receive } = ConversationInbox.prototype;
  vi.spyOn(ConversationInbox.prototype, 'receive').mockImplementation(async function (
    this: ConversationInbox,
    ...given
  ) {
    await isBusy;
    return receive.apply(this, given);
  });
  for (let count = 0; count < 20; count++) await boris.write('Hello');
  // The reaction names a message that was never sent, so it can't be applied and has to wait. The
  // twenty texts before it are the crowd in which it must not be forgotten.
  await boris.send('reaction', { messageId: randomHex(32), author: boris.key, emoji: '👍' });
  for (let count = 0; count < 2; count++) {
    hub.timetable.askAgain();
    await hub.poll();
  }
  goOn();
  await vi.waitFor(() => {
    // Set back anew in each attempt, because a poll in between may have noted a fresh reading,
    // after which nothing would be due.
    readInboxAgo(hub, 10_000);
    expect([boris.texts(hub).length, hub.inboxDue()]).toEqual([20, true]);
  });
});

test('a hundred messages that no device can take hide nothing of what the same person writes next', async () => {
  const { hub, friends } = await connectedHub(['Boris']);
  const boris = friends[0]!;
  for (let count = 0; count < 105; count++) await boris.post(randomHex(32), someBox());
  await hub.start();
  await settled(hub);
  // The second text is written only after the first was shown, so each has to get past the 105
  // unreadable items by itself.
  for (const text of ['One', 'Two']) {
    await boris.write(text);
    await vi.waitFor(() => expect(boris.texts(hub)).toContain(text));
  }
});

test('on a network that is too slow for all that waits texts come first, and an offer while a recording comes', async () => {
  const { hub, friends } = await connectedHub(['Boris']);
  await hub.start();
  await settled(hub);
  const read = ServerClient.prototype.inbox;
  // Never answers by itself, as a stalled network would. The signal is passed on, so that the hub
  // can still give such a reading up.
  const endless = vi.fn((signal?: AbortSignal) => raceAbort(new Promise<never>(() => {}), signal, ''));
  // Only a reading with a room of exactly 2 ** 16 = 65536 reaches the server; any other hangs.
  // What arrives in this test was therefore read with that limit.
  vi.spyOn(ServerClient.prototype, 'inbox').mockImplementation(function (this: ServerClient, sender, part, signal) {
    return part?.room === 2 ** 16 ? read.call(this, sender, part, signal) : endless(signal);
  });
  await friends[0]!.write('Hello');
  await vi.waitFor(() => expect(friends[0]!.texts(hub)).toEqual(['Hello']));
  // The offer is sent only once two of the larger readings hang, so that it has to arrive beside
  // them and not before them.
  await vi.waitFor(() => expect(endless).toHaveBeenCalledTimes(2));
  const deliver = vi.spyOn(ConversationInbox.prototype, 'receive').mockResolvedValue(true);
  const call = { type: 'offer', sdp: SOUND, session: randomHex(32), voice: true };
  const id = await friends[0]!.send('offer', call, 'signal');
  await vi.waitFor(() => expect(deliver.mock.calls[0]?.[0]).toMatchObject({ id }));
});

/** From now on the server answers the question who is there only when it is told to. */
function holdPresence(): () => void {
  // Replaced with each question, so the function returned lets go the latest one and does nothing
  // while none has been asked. That is why it wraps `answer` instead of handing out its present
  // value, and why some tests call it again and again while they wait.
  let answer = () => {};
  const { presence } = ServerClient.prototype;
  vi.spyOn(ServerClient.prototype, 'presence').mockImplementation(async function (this: ServerClient, ...report) {
    await new Promise<void>(resolve => {
      answer = resolve;
    });
    return presence.apply(this, report);
  });
  return () => answer();
}

test('messages come while the server is still asked who is there, and signals after that', async () => {
  const { hub, friends } = await connectedHub(['Boris']);
  const boris = friends[0]!;
  await hub.start();
  await settled(hub);
  const answer = holdPresence();
  hub.wake();
  await boris.write('Are you there?');
  await vi.waitFor(() => expect(boris.texts(hub)).toEqual(['Are you there?']));

  const deliver = vi.spyOn(ConversationInbox.prototype, 'receive').mockResolvedValue(true);
  const id = await boris.send('ringing', { session: randomHex(32) }, 'signal');
  // Proving that something doesn't happen takes a pause: 200 ms in which the signal could have
  // been delivered, had it not waited for presence.
  await new Promise(resolve => setTimeout(resolve, 200));
  expect(deliver).not.toHaveBeenCalled();
  await vi.waitFor(() => {
    answer();
    expect(deliver.mock.calls[0]?.[0]).toMatchObject({ id, kind: 'signal' });
  });
});

test('how a call stands is asked while the server still looks who is there', async () => {
  const { hub, friends } = await connectedHub(['Boris']);
  await hub.start();
  await settled(hub);
  const answer = holdPresence();
  const ask = vi.spyOn(ServerClient.prototype, 'nativeCallStatus');
  const call = { type: 'offer', sdp: SOUND, session: randomHex(32), voice: true };
  hub.wake();
  await friends[0]!.send('offer', call, 'signal');
  // Presence is still held back here, so the question about the call can't have waited for it. The
  // answer is let go only afterwards.
  await vi.waitFor(() => expect(ask).toHaveBeenCalledWith(call.session, friends[0]!.key));
  answer();
});

test('a call rings without waiting until a slow network has brought what came after it', async () => {
  const { hub, friends } = await connectedHub(['Boris']);
  const boris = friends[0]!;
  await hub.start();
  await settled(hub);
  const deliver = vi.spyOn(ConversationInbox.prototype, 'receive').mockResolvedValue(true);
  const answer = holdPresence();
  const inbox = vi.spyOn(ServerClient.prototype, 'inbox');
  hub.wake();
  const id = await boris.send('offer', {}, 'signal');
  // Waits until the latest reading has brought the offer and nothing else; from then on the hub
  // holds it, though the poll hasn't ended.
  await vi.waitFor(async () => expect(await inbox.mock.results.at(-1)?.value).toMatchObject([{ id }]));
  // Each later reading hangs. Were the offer put off until the text after it was read, it would
  // never be delivered.
  inbox.mockImplementation((_sender, _part, signal) => raceAbort(new Promise<never>(() => {}), signal, ''));
  const { inboxRevision } = hub.timetable;
  await boris.write('Look at this');
  // The hub must have heard of the newer message before presence is answered, or there would be
  // nothing that could hold up the offer.
  await vi.waitFor(() => expect(hub.timetable.inboxRevision).toBeGreaterThan(inboxRevision));
  await vi.waitFor(() => {
    answer();
    expect(deliver.mock.calls[0]?.[0]).toMatchObject({ id });
  });
});

test('during a call the next signals are read before the poll that runs has ended', async () => {
  const { hub, friends } = await connectedHub(['Boris']);
  const boris = friends[0]!;
  await hub.start();
  await settled(hub);
  // Without a live call `prepareNextReception` returns before it reads anything, unless a call
  // itself woke the hub.
  boris.dialog(hub).conversation.hooks.call({ phase: 'active', session: randomHex(32), voice: true });
  const deliver = vi.spyOn(ConversationInbox.prototype, 'receive').mockResolvedValue(true);
  const answer = holdPresence();
  // Not awaited, as it can't end before `answer` is called.
  void hub.poll();
  const inbox = vi.spyOn(ServerClient.prototype, 'inbox');
  const id = await boris.send('ice', {}, 'signal');
  // `found` is set only after the lists and the inbox have all been read ahead, so this shows that
  // the reading is complete while presence is still held back.
  await vi.waitFor(() => expect(hub.nextReception?.found).toBeDefined());

  await vi.waitFor(() => {
    answer();
    expect(deliver.mock.calls[0]?.[0]).toMatchObject({ id });
  });
  // Each further reading would hold up what a slow network has brought already.
  expect(inbox).toHaveBeenCalledOnce();
});

test('during a call a slow network brings signals while others keep coming', async () => {
  const { hub, friends } = await connectedHub(['Boris']);
  const boris = friends[0]!;
  await hub.start();
  await settled(hub);
  boris.dialog(hub).conversation.hooks.call({ phase: 'active', session: randomHex(32), voice: true });
  const delivered = new Set<string>();
  // `add` returns the set, which `!!` turns into true: each signal counts as received, and one
  // that comes twice is counted once.
  vi.spyOn(ConversationInbox.prototype, 'receive').mockImplementation(async ({ id }) => !!delivered.add(id));
  const answer = holdPresence();
  const questions = vi.mocked(ServerClient.prototype.presence);
  // The real clock is kept before the spy takes its place; the spy adds to it the time that is
  // pretended to have passed.
  const { now } = Date;
  let passed = 0;
  vi.spyOn(Date, 'now').mockImplementation(() => now() + passed);
  void hub.poll();
  for (let round = 1; round <= 5; round++) {
    await vi.waitFor(() => expect(questions).toHaveBeenCalledTimes(round));
    // Just as long as a snapshot counts as fresh. One begun at 0 has its deadline at 6000, and
    // `isFresh` wants a time below that, so what was read ahead before this step is too old to be
    // taken up by a poll.
    passed += 6000;
    const { inboxRevision } = hub.timetable;
    await boris.send('ice', {}, 'signal');
    // The news must arrive before the poll goes on: `snapshotCurrent` leaves the inbox revision
    // out of its checks, so they don't void what a poll has already taken.
    await vi.waitFor(() => expect(hub.timetable.inboxRevision).toBeGreaterThan(inboxRevision));
    answer();
  }
  // Five signals were sent, and at least three must have come through. Not all need to, since the
  // last may still be on its way.
  await vi.waitFor(() => expect(delivered.size).toBeGreaterThan(2));
});

test('a lost connection is noticed and found again without a flood of requests', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'rivu-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // Folder and port are chosen here, so that the second server finds the data of the first and the
  // hub finds it at the same address.
  const settings = { folder, port: await freePort() };
  const { hub, friends, server } = await connectedHub(['Boris'], settings);
  const boris = friends[0]!;
  await hub.start();
  await settled(hub);
  const requests = vi.spyOn(ServerClient.prototype, 'request');
  await server.close();
  await vi.waitFor(() => expect(hub.server).toBe('offline'));
  await new Promise(resolve => setTimeout(resolve, 3000));
  // Three seconds without a server may cost four requests at most; trying again without a pause
  // would soon exceed that.
  expect(requests.mock.calls.length).toBeLessThan(5);
  const again = await startServer({ development: true, log: () => {}, ...settings });
  onTestFinished(() => again.close());
  await boris.write('Back again');
  await vi.waitFor(() => expect(boris.texts(hub)).toEqual(['Back again']));
});
