/*
 * Runs openUrgentDialogs and giveWayToCalls on a started hub with three friends, against a clock
 * that stands still. The friends write real sealed envelopes, since the age and type of an offer
 * are read from the opened packet. The outcome shows in each dialog's `initialized`, in the peers
 * still marked as pending, or in whether a long inbox read was ended. Device, app state and
 * Android reception outlive a single test, so the hooks set them back.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setAndroidReception } from '@/android/reception/reception-state';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import type { PeerPacketType } from '@/core/crypto/sealed-packets';
import { person } from '@/model/contacts/contacts.fixture';
import { appState } from '@/platform/app-state.memory';
import { idOf, newFriend } from '../conversation/conversation.fixture';
import type { Messenger } from '../messenger/messenger';
import { addDialog, startedHub } from '../messenger/messenger.fixture';
import { giveWayToCalls, openUrgentDialogs } from './urgent-dialogs';

const NOW = 1_800_000_000_000;
const session = idOf(1);
const sdp = 'v=0\r\nm=audio 9 UDP/TLS/RTP/SAVPF 111\r\na=rtpmap:111 OPUS/48000/2\r\n';

beforeEach(() => {
  // Only Date is replaced, so promises and timers run as usual. With the time fixed, an offer of
  // exactly 45,000 ms doesn't grow too old while the hub starts.
  vi.useFakeTimers({ now: NOW, toFake: ['Date'] });
  resetDevice();
});
afterEach(() => {
  vi.useRealTimers();
  appState.change('active');
  setAndroidReception(false);
});

/** Three friends, of whom only the last one's chat is loaded. */
async function friendsOf(hub: Messenger) {
  // The order matters: later tables name the friends by index, 0 and 1 with unloaded chats and 2
  // with the loaded one.
  return ['anna', 'boris', 'vera'].map(name => {
    const friend = newFriend();
    const contact = person('a', { publicKey: friend.key, name });
    addDialog(hub, 'a', { contact, initialized: name === 'vera' });
    const write = (type: PeerPacketType, data: object, time = NOW) =>
      friend.envelope({ ...friend.packet(hub.publicKey!, type, { ...data }), time });
    return {
      key: friend.key,
      text: () => write('text', { text: 'Hello' }),
      call: (time?: number) => write('offer', { type: 'offer', sdp, session, voice: true }, time),
    };
  });
}

// Both limits are inclusive, and a negative age comes from a caller whose clock runs ahead. For
// -91,000 the packet is dated NOW + 91,000, beyond the tolerance of 90,000, so it counts as no
// fresh offer.
test.each([
  [45_000, true],
  [46_000, false],
  [-90_000, true],
  [-91_000, false],
])('a call that was placed %s ms ago is worth loading its chat: %s', async (age, isLoaded) => {
  const hub = await startedHub();
  const [anna, boris] = await friendsOf(hub);
  // Boris stands first and still stays unloaded: with a signal among the envelopes, no chat is
  // opened for its messages.
  await openUrgentDialogs(hub, { snapshot: undefined, privacyRevision: 0 }, [boris!.text(), anna!.call(NOW - age)]);
  expect([hub.dialogs.get(anna!.key)!.initialized, hub.dialogs.get(boris!.key)!.initialized]).toEqual([
    isLoaded,
    false,
  ]);
  // The mark goes only when the history has loaded, so a stale offer leaves Anna pending.
  expect(hub.histories.pendingIncomingPeers.has(anna!.key)).toBe(!isLoaded);
});

test.each([
  ['gives way to a call whose offer the one before has just brought', 'call', false, 1],
  ['goes on when the only call that waits had come earlier', 'call', true, 0],
  ['goes on when what a contact sends as a signal is no call', 'text', false, 0],
] as const)('a long read of the inbox %s', async (_name, kind, hasComeBefore, endings) => {
  const hub = await startedHub();
  const [anna] = await friendsOf(hub);
  const signal = { ...anna![kind](), kind: 'signal' } as const;
  const { inboxPace, knownEnvelopes } = hub;
  if (hasComeBefore) knownEnvelopes.noteOffer([signal], false);
  // Without a long read to end, giveWayToCalls would return before it asks the inbox.
  inboxPace.endLongRead = () => {};
  const endNext = vi.fn();
  const inbox = async () => {
    // Plays the long read that brings the same offer while the short one is under way. The offers
    // known before the request decide, so it is still news, and the read to be ended is the one
    // that has followed.
    knownEnvelopes.noteOffer([signal], false);
    inboxPace.endLongRead = endNext;
    return [signal];
  };
  Object.assign(hub, { api: { inbox, close() {} } });
  await giveWayToCalls(hub);
  expect(endNext).toHaveBeenCalledTimes(endings);
});

const shows = (name: number) => (hub: Messenger, keys: string[]) => {
  hub.visiblePeer = keys[name];
};
const isWoken = (hub: Messenger) => {
  appState.change('background');
  setAndroidReception(true);
  hub.messagePush.begin(() => true);
};

/**
 * The load fails only once. A second attempt would succeed and leave Anna open, which the expected
 * result rules out.
 */
const failsToLoad = async (hub: Messenger, [anna]: string[]) => {
  const dialog = hub.dialogs.get(anna!)!;
  vi.spyOn(dialog.conversation, 'load').mockRejectedValueOnce(new Error('Damaged'));
  await expect(hub.histories.initializeDialog(dialog)).rejects.toThrow();
};

// Each row gives the senders in inbox order, the preparation and the index of the chat to be
// loaded. For the push, [2, 1, 0] gives 1: Vera is loaded already, so Boris is the first who
// waits.
test.each<[string, number[], (hub: Messenger, keys: string[]) => unknown, number | undefined]>([
  ['the first one, when nobody else has written', [0, 1], () => {}, 0],
  ['none, when a loaded one has messages', [2, 0], () => {}, undefined],
  ['the one on screen in any case', [2, 0, 1], shows(1), 1],
  ['none in the background', [0], () => appState.change('background'), undefined],
  ['the first one for a push', [2, 1, 0], isWoken, 1],
  ['none that has just failed', [0], failsToLoad, undefined],
])('of the chats that have messages %s is loaded', async (_name, senders, prepare, loaded) => {
  const hub = await startedHub();
  const friends = await friendsOf(hub);
  await prepare(
    hub,
    friends.map(({ key }) => key),
  );
  const poll = { snapshot: undefined, privacyRevision: 0 };
  await openUrgentDialogs(
    hub,
    poll,
    senders.map(number => friends[number]!.text()),
  );
  const open = friends.filter(({ key }) => hub.dialogs.get(key)!.initialized).map(({ key }) => key);
  // Vera is open from the start and comes last among the friends, hence the 2 after whichever was
  // loaded.
  expect(open).toEqual([loaded, 2].flatMap(number => (number === undefined ? [] : [friends[number]!.key])));
});
