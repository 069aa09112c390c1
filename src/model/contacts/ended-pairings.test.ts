/*
 * Puts removals of contacts through a fixture device and looks at what is left on it. A typical
 * test fills the device with `meet`, hands `reconcileContactRemovals` items like those of the
 * server, and compares the `traces` of the removed peer with those of a friend who must lose
 * nothing. The epoch, the revision and the `cleaned` flag of a pairing decide together whether an
 * entry is kept, hidden or purged. Other tests cut a write short or hold it back, because a
 * removal has to come out right even then.
 */
import { beforeEach, expect, test } from 'vitest';
import type { Identity } from '@/core/crypto/identity';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { device, resetDevice, somebody, withFailingWrite } from '@/core/crypto/profile/device.fixture';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { contactsKey } from '@/core/crypto/profile/stored-keys';
import { writeLocalHistory } from '@/core/storage/history/history-envelope';
import { assertPairWritable, pairState, setPairState } from '@/core/storage/history/pair-state';
import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { attachmentBlobs, voiceBlobs } from '@/core/storage/media/blob-store';
import { chatFolder } from '@/core/storage/media/prepared-media-identity';
import { files } from '@/platform/files';
import { keyValueStore } from '@/platform/key-value-store';
import { randomBytes } from '@/platform/random';
import { listSocialLettersFor, socialLettersKey } from '../letters/letter-store';
import { letter } from '../letters/letters.fixture';
import { noteSharedHere, readSharedHere } from '../messages/shared-here';
import { composerDrafts } from '../messages/unsent/drafts';
import { watchAccountChanges } from './account-listeners';
import { changeContacts, listContacts, openContacts, saveSharedContact } from './contact-list';
import { promoteContact } from './contact-order';
import { openProfile, person } from './contacts.fixture';
import { reconcileContactRemovals, removeContact } from './ended-pairings';
import { readCover, writeCover } from './own-profile/cover';

const epoch = 'e'.repeat(32);
const id = '1'.repeat(32);
const friend = 'f'.repeat(64);

let me: Identity;
let owner = '';
/** Pair states stay in memory for good, so every contact here is a new one. */
let count = 0;
/**
 * The count in hex, padded in front to the 64 digits of a key: 1 gives 63 times c and then 1.
 */
const nextPeer = () => (++count).toString(16).padStart(64, 'c');
/**
 * Signals and closed chats go into the same list, so that a test can check their order.
 */
const events: string[] = [];

beforeEach(async () => {
  resetDevice();
  events.length = 0;
  me = await openProfile();
  owner = me.publicKey;
});

/**
 * A prepared file is neither a disk key nor a blob, so `traces` has to ask for it by its path.
 */
const preparedFile = async (peer: string) =>
  `${await chatFolder({ owner, chat: `${owner}:personal:${peer}` })}photo.jpg`;
const callsKey = () => `roda.calls.v1:${owner}`;
const calls = () => decryptLocal(device.disk.get(callsKey())!, me) as { [member: string]: unknown };

/** All that a device comes to hold of the peers, each under an active pairing. */
async function meet(...peers: string[]): Promise<void> {
  // Serves as the per-peer part of three records below: reads, home alerts and the cover's `sent`.
  const byPeer = Object.fromEntries(peers.map(peer => [peer, 1]));
  for (const peer of peers) {
    await setPairState(owner, peer, { epoch, active: true, cleaned: true, revision: 1 });
    const history = `roda.history.v1:${owner}:${peer}`;
    // The main history, one page of it, and the history of another connection mode: a removal has
    // to find all three.
    for (const key of [`${history}:vps-relay`, `${history}:vps-relay:history-page:${id}`, `${history}:p2p-vps`]) {
      device.disk.set(key, 'messages');
    }
    device.disk.set(`roda.chat-cleared.v1:${owner}:${peer}`, 'time');
    device.disk.set(`roda.chat-wallpaper.v1:${owner}:peer:${peer}`, 'photo');
    await noteSharedHere(owner, peer, id, Number.MAX_SAFE_INTEGER);
    device.disk.set(`roda.composer-draft.v1:${owner}:personal:${peer}:pending`, '[]');
    await composerDrafts.save({ owner, target: `personal:${peer}` }, { v: 1, text: 'Hello', stamp: 's' });
    await voiceBlobs.set(`${owner}:${peer}:${peer}:${id}`, 'voice');
    await voiceBlobs.set(`${history}:vps-relay:outbox:${id}`, 'voice');
    await files.write(await preparedFile(peer), 'photo');
    await attachmentBlobs.set(`file:${owner}:${peer}:${peer}:${id}:part:0`, 'file');
  }
  // Letters, calls and the cover are each one record for all peers. A removal must take one peer
  // out of them and write the rest back, not delete the key.
  const letters = peers.map(peer => letter('1', { peer }));
  device.disk.set(socialLettersKey(me), writeLocalHistory(socialLettersKey(me), letters, me, randomBytes));
  const logs = peers.map(peer => ({ peer, time: 1 }));
  const record = { logs, reads: byPeer, homeMessageAlerts: byPeer, homeAlertsSeenAt: 5 };
  device.disk.set(callsKey(), encryptLocal(record, me, randomBytes));
  // The cover is stored first and read back, which yields the key and the record to which `sent`
  // is added.
  await writeCover(null, owner, () => true);
  const { key, cover } = await readCover();
  device.disk.set(key, encryptLocal({ ...cover, sent: byPeer }, me, randomBytes));
  // This replaces the whole list, so peers who are to be listed together must be met in one call.
  // Their `pairEpoch` equals that of the state set above, hence they are shown.
  await changeContacts(me, () => peers.map(publicKey => person('a', { publicKey, pairEpoch: epoch })));
}

/** Every place where the device still names the peer, apart from the state of the pairing. */
async function traces(peer: string): Promise<string[]> {
  // A blob whose text is null counts as deleted, though its key is still in the map.
  const keys = [...device.disk.keys(), ...[...device.blobs].filter(([, text]) => text !== null).map(([key]) => key)];
  // Opened from the disk itself, because `listContacts` leaves out hidden entries and would report
  // a contact gone before the purge.
  const entries = openContacts(me, device.disk.get(contactsKey(owner)) ?? null);
  return [
    ...keys.filter(key => key.includes(peer) && !key.startsWith('roda.contact-removal.v1:')),
    ...((await files.info(await preparedFile(peer))) ? ['prepared'] : []),
    ...(JSON.stringify(calls()).includes(peer) ? ['calls'] : []),
    ...((await readSharedHere(owner, peer)).size ? ['live location'] : []),
    ...((await listSocialLettersFor(me)).some(letter => letter.peer === peer) ? ['letter'] : []),
    ...(JSON.stringify((await readCover()).cover).includes(peer) ? ['cover'] : []),
    ...(entries.some(contact => contact.publicKey === peer) ? ['contact'] : []),
  ];
}

/**
 * Revision 2 is newer than the 1 that `meet` stores, and the epoch is the same, so this ends
 * exactly that pairing.
 */
const ended = (peer: string) => ({ peer, epoch, active: false, revision: 2, removedAt: 1 });

test('an ended pairing hides the contact, closes the chat, then deletes all of it and nothing else', async () => {
  const peer = nextPeer();
  await meet(peer, friend);
  const kept = await traces(friend);
  const stop = watchAccountChanges(() => events.push('signal'));
  // The callback runs between hiding and deleting: the contact is already out of the list and the
  // chat refuses writes, but nothing has been erased.
  await reconcileContactRemovals([ended(peer)], async removed => {
    events.push(`closed ${removed}`);
    expect((await listContacts()).map(contact => contact.publicKey)).toEqual([friend]);
    expect(() => assertPairWritable(owner, peer, epoch)).toThrow('Контакт удалён.');
    // Both were set up alike, so as many traces as the friend has means that all are still there.
    expect(await traces(peer)).toHaveLength(kept.length);
  });
  expect(events).toEqual(['signal', `closed ${peer}`, 'signal', 'signal']);
  expect(await traces(peer)).toEqual([]);
  expect(await traces(friend)).toEqual(kept);
  // `homeAlertsSeenAt` belongs to no peer and has to outlive the removal.
  expect(calls()).toEqual({
    logs: [{ peer: friend, time: 1 }],
    reads: { [friend]: 1 },
    homeMessageAlerts: { [friend]: 1 },
    homeAlertsSeenAt: 5,
  });
  expect(pairState(owner, peer)).toEqual({ epoch, active: false, cleaned: true, revision: 2 });

  events.length = 0;
  // Neither item may do anything: the first is already carried out, and the second has revision 1,
  // older than the known 2, so it can't revive the pairing.
  await reconcileContactRemovals([ended(peer), { ...ended(peer), active: true, revision: 1 }]);
  stop();
  expect(events).toEqual([]);
});

test('a removal that is cut after any write is finished by the next one', async () => {
  let tries = 0;
  // Every round returns a new bound, so the loop ends once `landed` has passed the number of
  // writes. The cut thus moves through the whole removal, one write later each time.
  for (let landed = 0; landed <= tries; landed++) {
    resetDevice();
    const peer = nextPeer();
    await meet(peer, friend);
    const kept = await traces(friend);
    tries = await withFailingWrite(landed, 'killed', () => reconcileContactRemovals([ended(peer)]));
    const left = await traces(peer);
    // What is left can always be told: by the contact that is still listed, or by the state that is not yet clean.
    if (left.length && landed > 0) expect(pairState(owner, peer)).toMatchObject({ active: false, cleaned: false });
    // The contact's entry has to go last, as it is what tells the next run that something is left.
    if (left.length) expect(left).toContain('contact');
    const history = `roda.history.v1:${owner}:${peer}:vps-relay`;
    // The main history goes before its pages, so that no cut leaves a history whose page is gone.
    if (left.includes(history)) expect(left).toContain(`${history}:history-page:${id}`);

    // The same item comes again with the same revision. It must not be passed over as old news
    // while the state is not clean.
    await reconcileContactRemovals([ended(peer)]);
    // `landed` stands in the comparison only to show in a failure which cut caused it.
    expect([landed, await traces(peer), await traces(friend)]).toEqual([landed, [], kept]);
    expect(pairState(owner, peer)).toEqual({ epoch, active: false, cleaned: true, revision: 2 });
  }
  // Guards the loop itself: with few writes counted, it would have tested hardly any cuts.
  expect(tries).toBeGreaterThan(12);
});

const next = '9'.repeat(32);
// Each row holds the state known before, the item that arrives, and whether the history and the
// contact stay. The contact is always saved under `epoch`, so an item with `next` is foreign to
// it.
test.each([
  ['a first pairing under which the contact was saved', null, { epoch, active: true, revision: 1 }, true],
  ['a first pairing that the contact doesn’t belong to', null, { epoch: next, active: true, revision: 1 }, false],
  [
    'a new pairing',
    { epoch, active: true, cleaned: true, revision: 1 },
    { epoch: next, active: true, revision: 2 },
    false,
  ],
  ['more news of the same pairing', { epoch, active: true, cleaned: true }, { epoch, active: true, revision: 3 }, true],
  ['an interrupted purge', { epoch: next, active: false, cleaned: false }, { epoch: next, active: true }, false],
])('%s', async (_, known, item, isKept) => {
  const peer = nextPeer();
  if (known) await setPairState(owner, peer, known);
  device.disk.set(`roda.history.v1:${owner}:${peer}:vps-relay`, 'messages');
  await changeContacts(me, () => [person('a', { publicKey: peer, pairEpoch: epoch })]);
  await reconcileContactRemovals([{ peer, ...item }]);
  // An item without a revision is stored with 0: the last row ends as `next`, active, clean,
  // revision 0. The old purge is finished before the pairing counts as active again.
  expect(pairState(owner, peer)).toEqual({ revision: 0, ...item, cleaned: true });
  expect(device.disk.has(`roda.history.v1:${owner}:${peer}:vps-relay`)).toBe(isKept);
  expect(await listContacts()).toHaveLength(isKept ? 1 : 0);
});

test('what the user has of somebody known from a card alone stays with their first pairing, whichever write was the last', async () => {
  let tries = 0;
  for (let landed = 0; landed <= tries; landed++) {
    resetDevice();
    const peer = nextPeer();
    const history = `roda.history.v1:${owner}:${peer}:vps-relay`;
    device.disk.set(history, 'messages');
    const known = person('a', { publicKey: peer, name: 'Borya', nameIsCustom: true, note: 'From Riga' });
    await changeContacts(me, () => [known, person('b')]);
    const items = [{ peer, epoch, active: true, revision: 1 }];
    // Nobody is removed here, so closing a chat would already be a mistake.
    const onRemoved = async () => expect.unreachable();
    tries = await withFailingWrite(landed, 'killed', () => reconcileContactRemovals(items, onRemoved));

    await reconcileContactRemovals(items, onRemoved);
    // A further run with the same items finds nothing to change and must not signal.
    const stop = watchAccountChanges(() => expect.unreachable());
    await reconcileContactRemovals(items, onRemoved);
    stop();
    // The entry takes on the epoch of the pairing and keeps the user's own name and note. The
    // other contact, whom no item mentions, gets none.
    expect(await listContacts()).toEqual([{ ...known, pairEpoch: epoch }, person('b')]);
    expect(() => assertPairWritable(owner, peer, epoch)).not.toThrow();
    expect(device.disk.get(history)).toBe('messages');

    // Having taken on the epoch, the entry now goes with that pairing like any other.
    await reconcileContactRemovals([ended(peer)]);
    expect(await listContacts()).toEqual([person('b')]);
    expect(device.disk.has(history)).toBe(false);
  }
  // Adopting the contact takes two writes, so the loop has cut it before, between and after them.
  expect(tries).toBe(2);
});

// The opposite of the test above: only an active pairing of revision 1, with no state known
// before, adopts an entry without an epoch.
test.each([
  ['a later pairing than the first', null, { epoch, active: true, revision: 3 }],
  ['a pairing that has ended', null, { epoch, active: false, revision: 1 }],
  ['a contact who was removed', { epoch: next, active: false, cleaned: true }, { epoch, active: true, revision: 1 }],
])('an entry without a pairing goes with %s', async (_, known, item) => {
  const peer = nextPeer();
  if (known) await setPairState(owner, peer, known);
  await changeContacts(me, () => [person('a', { publicKey: peer })]);
  await reconcileContactRemovals([{ peer, ...item }]);
  // Read from the disk, since an entry that is merely hidden would be missing from `listContacts`
  // as well.
  expect(openContacts(me, device.disk.get(contactsKey(owner))!)).toEqual([]);
});

test('a contact met anew on another phone stays, without the messages from before', async () => {
  const peer = nextPeer();
  await meet(peer);
  // The entry already carries the new epoch while the known state still has the old one, which is
  // what hides it.
  const again = person('a', { publicKey: peer, pairEpoch: next, note: 'Met again' });
  await changeContacts(me, () => [again, person('b')]);
  // Until the server tells of that, the contact is hidden: other changes of the list must not lose it.
  await promoteContact(person('b').publicKey);
  // A partial match, because the promotion gave this contact a `listOrder` of 0.
  expect(await listContacts()).toMatchObject([{ name: 'b' }]);
  await reconcileContactRemovals([{ peer, epoch: next, active: true, revision: 3 }]);
  expect(await traces(peer)).toEqual(['contact']);
  // Full equality shows that the promotion did not number the hidden entry either.
  expect(await listContacts()).toContainEqual(again);
});

test('a purge ends as soon as a newer state of the pairing is known', async () => {
  const peer = nextPeer();
  await meet(peer);
  const before = await traces(peer);
  const newer = { epoch: next, active: true, cleaned: true, revision: 3 };
  // The newer state arrives while the chat is being closed, the last moment before anything is
  // deleted. The purge has to look at the state again after the callback.
  await reconcileContactRemovals([ended(peer)], () => setPairState(owner, peer, newer));
  expect(pairState(owner, peer)).toEqual(newer);
  expect(await traces(peer)).toEqual(before);
});

test('a chat’s write that was under way does not bring its history back', async () => {
  const peer = nextPeer();
  await meet(peer);
  let release = () => {};
  // The executor runs at once, so `release` is the real resolver before anything calls it.
  const slow = new Promise<void>(resolve => {
    release = resolve;
  });
  const key = `roda.history.v1:${owner}:${peer}:p2p-vps`;
  // This write stays open until `release`. If the removal didn't wait for it, 'more messages'
  // would land after the deletion.
  const writing = socialLetterStorage.changeAsync(key, () => slow.then(() => 'more messages'));
  const removing = reconcileContactRemovals([ended(peer)]);
  setTimeout(release, 5);
  await Promise.all([writing, removing]);
  expect(await keyValueStore.getItem(key)).toBeNull();
});

test.each(['E', '0'])('a bad item of the server’s list stops there (%s)', async letter => {
  const [first, last] = [nextPeer(), nextPeer()];
  await meet(first, last);
  // The bad item stands in the middle: the one before it is carried out, the one after it is never
  // reached, so the last contact stays.
  const items = [ended(first), { ...ended(last), epoch: letter.repeat(32) }, ended(last)];
  await expect(reconcileContactRemovals(items)).rejects.toThrow('Неверный ответ сервера.');
  await expect(reconcileContactRemovals(undefined)).rejects.toThrow('Неверный ответ сервера.');
  expect((await listContacts()).map(contact => contact.publicKey)).toEqual([last]);
});

test('an account’s list of contacts does not come back after the account was deleted', async () => {
  const ada = somebody('ada');
  await nativeProfile.commitRegistration(ada.identity, ada.login, ada.url, []);
  let release = () => {};
  const slow = new Promise<void>(resolve => {
    release = resolve;
  });
  // `allSettled` takes up the rejections from the start, and lets their outcomes be compared
  // together at the end.
  const writes = Promise.allSettled([
    socialLetterStorage.changeAsync('other', () => slow.then(() => null)),
    saveSharedContact(person('b')),
    reconcileContactRemovals([ended(nextPeer()), ended(nextPeer())]),
  ]);
  // Gives the three writes time to get under way before the profile is deleted.
  await new Promise(resolve => setTimeout(resolve, 5));
  await nativeProfile.signOut(true);
  await nativeProfile.finishDeletedProfile();
  // Let go only now, so that what waited behind the slow write meets a deleted account.
  release();
  expect((await writes).map(({ status }) => status)).toEqual(['fulfilled', 'rejected', 'rejected']);
  // It would fail while another profile's list is there, and with it every registration.
  expect(await listContacts()).toEqual([]);
});

test('a contact can be removed on this device alone', async () => {
  const peer = nextPeer();
  await meet(peer, friend);
  const state = pairState(owner, peer);
  // The callback still finds the peer's data, as it runs before the deletion here too.
  await removeContact(peer, async () => expect(await traces(peer)).not.toEqual([]));
  expect(await traces(peer)).toEqual([]);
  // No news of the pairing came, so its state must stay as it was.
  expect(pairState(owner, peer)).toEqual(state);
  expect(await listContacts()).toHaveLength(1);
});
