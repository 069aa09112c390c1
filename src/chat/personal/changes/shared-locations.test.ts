/*
 * Tests that a live location which has ended stays ended, whether by time, stop, deletion or
 * block, and that no position leaves afterwards. The tests remove `chat.server` to play offline,
 * hold a send back to catch a packet on its way, or cut the run at each write. They then compare
 * the location packets the friend received with what this device shows. Tests that depend on the
 * hour passing use fake timers and restore the real ones at their end.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import type { PeerPacket } from '@/core/crypto/sealed-packets';
import { createSharedLocation, type GeoPoint, locationStop } from '@/model/messages/live-location';
import { idOf, newFriend } from '../conversation/conversation.fixture';
import { receivePacket } from '../reception/receive-packet';
import { cutAtEachWrite, newServer, type Started, startChat } from './peer-server.fixture';

const HOUR = 3_600_000;
/**
 * The time is taken anew at each call, since `updateLocation` ignores a position older than the
 * one it has.
 */
const here = (): GeoPoint => ({ latitude: 55, longitude: 37, accuracy: 10, updatedAt: Date.now() });
/**
 * The message that starts a location has the type `text`, so this leaves it out and keeps later
 * positions and stops.
 */
const changesFor = ({ received }: Started) => received().filter(({ type }) => type === 'location');

beforeEach(async () => {
  resetDevice();
  await nativeProfile.initialize();
});

test.each(['killed', 'one failure'] as const)('who stops a location has stopped it: %s at each write', async kind => {
  const friend = newFriend();
  const first = await startChat(newServer(friend));
  const id = await first.chat.locations.startLocation(here(), HOUR, '');
  await first.chat.locations.updateLocation(id, here());
  expect(changesFor(first).map(({ data }) => data.location)).toMatchObject([{ sequence: 1 }]);
  first.chat.close();

  // Kept outside the callbacks so that the check knows how far the cut run came. The action resets
  // both at its start, or a value from an earlier run would count.
  let [isPromised, isTold] = [false, false];
  const stoppedInTheEnd = await cutAtEachWrite(
    kind,
    friend,
    async started => {
      const { chat } = started;
      [isPromised, isTold] = [false, false];
      // The phone is offline, and a position still waits.
      const { server } = chat;
      delete chat.server;
      await chat.locations.updateLocation(id, here()).catch(() => {});
      // A stop whose mark can't be stored rejects and lets the location run on. The second call
      // stands for the user who tries again.
      await chat.locations.stopLocation(id).catch(() => chat.locations.stopLocation(id));
      isPromised = true;
      chat.server = server!;
      // A flush may itself meet the one failure, so later polls get the chance to finish the work.
      for (let poll = 0; poll < 3; poll++) await chat.locations.flushLocations().catch(() => {});
      isTold = changesFor(started).length > 0;
    },
    async started => {
      await started.chat.locations.flushLocations();
      const { stoppedAt } = started.shown.messages[0]!.location!;
      if (isPromised) expect(stoppedAt).toBeDefined();
      // A running app needs no restart for it.
      if (kind === 'one failure') expect(isTold).toBe(true);
      // The data is `messageId` followed by either `location` or `stop`, so the key at index 1
      // names the kind of change.
      const changes = changesFor(started).map(({ data }) => Object.keys(data)[1]);
      expect(changes.filter(change => change === 'stop')).toHaveLength(stoppedAt ? 1 : 0);
      // The position that waited offline was replaced by the stop and must not come before it.
      if (stoppedAt) expect(changes).toEqual(['stop']);
      return stoppedAt;
    },
  );
  expect(stoppedInTheEnd).toBeDefined();
});

/**
 * Each entry ends the location `id` in its own way. The order matters: `ENDS.slice(2)` further
 * down takes the deletion and the block. The first entry needs fake timers and goes one
 * millisecond past the hour.
 */
const ENDS: [string, (phone: Started, id: string) => Promise<unknown>][] = [
  ['the chosen time', () => vi.advanceTimersByTimeAsync(HOUR + 1)],
  ['a stop', ({ chat }, id) => chat.locations.stopLocation(id)],
  ['a deletion', ({ chat }, id) => chat.deleteMessages([{ id, from: 'me' }], 'me')],
  ['a block', ({ chat }) => chat.locations.stopAll()],
];

test.each(ENDS)('%s calls back a position that still looks for the server', async (name, end) => {
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] });
  const started = await startChat(newServer());
  const { chat } = started;
  const id = await chat.locations.startLocation(here(), HOUR, '');
  const { send } = chat.server!;
  const looking = vi.fn();
  // A packet with a signal carries a position and hangs here until it is aborted. One without a
  // signal, such as a stop, goes to the real `send`.
  chat.server!.send = (...envelope) => {
    const { signal } = envelope[4]!;
    if (!signal) return send.apply(chat.server!, envelope);
    return new Promise((_, reject) => {
      looking();
      signal.addEventListener('abort', () => reject(signal.reason));
    });
  };
  const update = chat.locations.updateLocation(id, here());
  // The end must come while the packet is already on its way. Any earlier, the check before
  // sending would hold the position back and the abort would go untested.
  await vi.waitFor(() => expect(looking).toHaveBeenCalled());
  await end(started, id);
  // This would hang if the end didn't abort the send, and it resolves because `sendWhileShared`
  // swallows the failure of an aborted call.
  await update;
  // Of the end itself the friend hears, unless they have always known when it comes.
  const told = name === 'the chosen time' ? [] : [{ messageId: id, stop: expect.anything() }];
  // The stop is sent in the background, so it may arrive after `end` has resolved.
  await vi.waitFor(() => expect(changesFor(started).map(({ data }) => data)).toEqual(told));
  chat.close();
  vi.useRealTimers();
});

test('who shares their place once more is followed on one map alone', async () => {
  const started = await startChat(newServer());
  const { chat } = started;
  const ids: string[] = [];
  for (const text of ['', 'Again']) ids.push(await chat.locations.startLocation(here(), HOUR, text));
  // Starting the second location stops the first, and the friend hears of that stop without
  // another call.
  await vi.waitFor(() => expect(changesFor(started)).toMatchObject([{ data: { messageId: ids[0], stop: {} } }]));
  expect(chat.messages.map(({ location }) => location?.stoppedAt !== undefined)).toEqual([true, false]);
  chat.close();
});

/**
 * This device isn't told of the block. It learns of it from the server's list, which
 * `sendWhileShared` asks for before it sends a position.
 */
const BLOCK_ELSEWHERE: (typeof ENDS)[number] = [
  'a block on another device',
  async ({ server, friend }) => server.blocked.push(friend.key),
];

test.each([...ENDS, BLOCK_ELSEWHERE])('after %s nobody hears where the user is, whatever waited', async (name, end) => {
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] });
  const started = await startChat(newServer());
  const { chat } = started;
  const id = await chat.locations.startLocation(here(), HOUR, '');
  const server = chat.server!;
  delete chat.server;
  let unsent = '';
  // The id comes through the callback as soon as the message is stored, because the call itself
  // may reject without a server.
  await chat.locations.startLocation(here(), HOUR, 'The key is here', stored => (unsent = stored)).catch(() => {});
  await chat.locations.updateLocation(id, here()).catch(() => {});
  // The first location's opening message left while the server was there and carries a place. Only
  // what comes after this count is examined.
  const before = started.received().length;
  for (const each of [id, unsent]) await end(started, each);
  chat.server = server;
  // Both ways a position could still get out are tried now that the server is back: sending the
  // message again and a newer position.
  for (const each of [id, unsent]) {
    await chat.retry(each).catch(() => {});
    await chat.locations.updateLocation(each, here()).catch(() => {});
  }
  const news = started.received().slice(before);
  expect(news.filter(({ data }) => data.location)).toEqual([]);
  // What was written with the place isn't lost with it.
  if (name === 'the chosen time' || name === 'a stop') {
    // The words arrive as a text without a `location`, since the whole data has to be equal.
    expect(news.map(({ data }) => data)).toContainEqual({ text: 'The key is here' });
  }
  chat.close();
  vi.useRealTimers();
});

// These are the deletion and the block. The cut may fall before the end is complete, so the
// friend's side is checked only when `isPromised` was reached.
test.each(ENDS.slice(2))(
  '%s holds after the app was killed at any write, and the friend hears of the end alone',
  async (_, end) => {
    const friend = newFriend();
    const first = await startChat(newServer(friend));
    const id = await first.chat.locations.startLocation(here(), HOUR, '');
    first.chat.close();
    let isPromised = false;
    await cutAtEachWrite(
      'killed',
      friend,
      async started => {
        const { chat } = started;
        const { server } = chat;
        isPromised = false;
        delete chat.server;
        await chat.locations.updateLocation(id, here()).catch(() => {});
        await end(started, id);
        isPromised = true;
        chat.server = server!;
      },
      async started => {
        const { locations } = started.chat;
        await locations.flushLocations();
        // A newer position after the restart must change nothing, because the location is no
        // longer active.
        await locations.updateLocation(id, here());
        if (isPromised) expect(changesFor(started).map(({ data }) => Object.keys(data)[1])).toEqual(['stop']);
      },
    );
  },
);

test('a location of the friend ends with their stop, in whatever order and how often it comes', async () => {
  const server = newServer();
  const { friend } = server;
  // Started a second ago with an hour to run, so the location is still active and only the stop
  // can end it.
  const startedAt = Date.now() - 1000;
  const location = createSharedLocation({ ...here(), updatedAt: startedAt }, HOUR, startedAt);
  const [text, position, stop] = [
    ['text', { text: 'Здесь', location }, idOf(1)],
    ['location', { messageId: idOf(1), location: { ...location, sequence: 1 } }, idOf(2)],
    ['location', { messageId: idOf(1), stop: locationStop({ ...location, sequence: 1 }) }, idOf(3)],
  ] as const;
  // The stop comes last, first, twice, and before a repeated text. Each order has to lead to the
  // same stopped location.
  for (const order of [
    [text, position, stop],
    [stop, position, text],
    [text, stop, position, stop, text],
    [stop, text, text, position],
  ]) {
    // Each order starts on an empty device, or the message from the order before would already be
    // there.
    resetDevice();
    await nativeProfile.initialize();
    const { chat, shown, identity } = await startChat(server);
    let inbox: PeerPacket[] = order.map(([type, data, id]) => friend.packet(identity.publicKey, type, data, id));
    for (let poll = 0; inbox.length && poll < 3; poll++) {
      const left: PeerPacket[] = [];
      // A packet that isn't taken yet, such as a stop before its message, stays in the inbox and
      // is offered again in the next poll.
      for (const packet of inbox) if (!(await receivePacket(chat, packet))) left.push(packet);
      inbox = left;
    }
    expect(inbox).toEqual([]);
    expect(shown.messages[0]!.location).toMatchObject({ stoppedAt: expect.any(Number) });
    // What an import brings of before doesn't start it again.
    await chat.serial(() => chat.commit([{ ...shown.messages[0]!, location }]));
    expect(shown.messages[0]!.location).toMatchObject({ stoppedAt: expect.any(Number) });
    chat.close();
  }
});
