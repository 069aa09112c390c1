/*
 * Exercises the ways in which the hub lets go of a contact: an ended pairing, a blocklist, a
 * deletion by the user and the closing of a chat alone. Each test starts a hub on a reset device,
 * adds dialogs from the fixture and then looks at what remains in memory, in notices or on disk. A
 * second contact often stands beside the removed one, so that clearing everything would fail as
 * well.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { notifyNativeMessage, provideMessageAlerts } from '@/android/push/message-notices';
import { setAndroidReception } from '@/android/reception/reception-state';
import { idOf } from '@/basics/numbered-ids.fixture';
import { device, resetDevice } from '@/core/crypto/profile/device.fixture';
import { getIdentity } from '@/core/crypto/profile/native-profile';
import { setPairState } from '@/core/storage/history/pair-state';
import { listContacts } from '@/model/contacts/contact-list';
import { storeContacts } from '@/model/contacts/contacts.fixture';
import { appState } from '@/platform/app-state.memory';
import { notices } from '@/platform/notices.memory';
import { callLine } from './call-log';
import { addDialog, startedHub } from './messenger.fixture';

const epoch = 'e'.repeat(32);

beforeEach(() => resetDevice());

test('a contact whose pairing has ended leaves nothing in the hub', async () => {
  const hub = await startedHub();
  const [removed, other] = [addDialog(hub, 'a'), addDialog(hub, 'b')];
  const alerts = hub.alerts.record();
  for (const { peer } of [removed, other]) {
    hub.seen.noteRead(peer, 1);
    alerts.homeMessageAlerts.set(peer, { text: 1, voice: 0 });
    hub.presence.set(peer, { state: 'online' });
    hub.histories.pendingIncomingPeers.add(peer);
  }
  hub.alerts.load(alerts);
  hub.visiblePeer = removed.peer;
  const isStillWanted = hub.calls.enter(removed.peer);
  hub.calls.beginUpgrade(removed.peer);

  // The end of the pairing is stored twice, first uncleaned and then cleaned, yet the chat may be
  // closed once only. The first drop takes the dialog out of the hub at once, so a later one finds
  // no conversation to close.
  await setPairState(hub.publicKey!, removed.peer, { epoch, active: false, cleaned: false });
  await setPairState(hub.publicKey!, removed.peer, { epoch, active: false, cleaned: true });
  await vi.waitFor(() => expect(removed.closeAndWait).toHaveBeenCalledOnce());
  expect([hub.visiblePeer, hub.calls.isCalling, isStillWanted()]).toEqual([undefined, false, false]);
  const { reads } = hub.seen.record();
  const { homeMessageAlerts } = hub.alerts.record();
  // Both contacts were entered in all of these, and each is keyed by peer, so one loop can check
  // that just the other one is left.
  for (const held of [hub.dialogs, reads, homeMessageAlerts, hub.presence, hub.histories.pendingIncomingPeers]) {
    expect([...held.keys()]).toEqual([other.peer]);
  }
});

test.each([
  ['the first pairing', 1, true],
  ['a later pairing', 3, false],
])('the calls to somebody known from a card alone: %s', async (_, revision, isKept) => {
  const hub = await startedHub();
  const { close, closeAndWait, dialog, peer } = addDialog(hub, revision === 1 ? 'c' : 'd');
  hub.callLog.recordCallLog(callLine(dialog, { ...dialog.call, session: idOf(1) }));
  await setPairState(hub.publicKey!, peer, { epoch, active: true, cleaned: true, revision });
  expect(hub.dialogs.size).toBe(0);
  // A first pairing goes through removePeerState, which calls close and leaves the call log alone.
  // A later pairing goes through dropRemovedPeer, which waits for the conversation and forgets the
  // calls.
  expect(isKept ? close : closeAndWait).toHaveBeenCalledOnce();
  expect(hub.callLog.entries).toHaveLength(isKept ? 1 : 0);
});

test('whoever was removed or blocked no longer stands in notices', async () => {
  const hub = await startedHub();
  const [removed, blocked, other] = ['a', 'b', 'c'].map(letter => addDialog(hub, letter).peer);
  provideMessageAlerts(async () => ({ sound: false, vibration: false, soundName: '', soundUri: '' }));
  notices.allowed = 'granted';
  setAndroidReception(true);
  appState.change('background');
  for (const peer of [removed, blocked, other]) {
    await notifyNativeMessage({ id: peer!, owner: hub.publicKey!, peer: peer!, body: 'Hello' });
  }
  await hub.removal.dropRemovedPeer(removed!);
  hub.applyBlocklist([blocked!]);
  // Applying the blocklist returns nothing to wait for here, so the drawer is polled until the
  // third contact's notice stands alone.
  await vi.waitFor(() => expect([...notices.drawer.keys()]).toEqual([other]));
});

test('a deletion that failed is the same deletion when it is tried again', async () => {
  const hub = await startedHub();
  const { dialog, peer } = addDialog(hub, 'a');
  // Without an api the deletion fails before a request name is made, so this attempt leaves
  // nothing behind for the next ones.
  await expect(hub.removal.deleteContact(dialog.contact)).rejects.toThrow('подключитесь к серверу');

  // Revision 1 matters: an inactive pairing at revision 0 would count as one that never existed
  // and would skip the reconciling of removals.
  const removeContact = vi.fn(async (removed: string, _id: string) => ({
    peer: removed,
    epoch,
    active: false,
    revision: 1,
    removedAt: 1,
  }));
  removeContact.mockRejectedValueOnce(new Error('No network'));
  Object.assign(hub, { api: { removeContact } });
  await storeContacts(await getIdentity(), [dialog.contact]);
  await expect(hub.removal.deleteContact(dialog.contact)).rejects.toThrow('No network');
  expect(hub.dialogs.has(peer)).toBe(true);
  await hub.removal.deleteContact(dialog.contact);
  // The second argument is the request name. It is forgotten only after success, so the retry
  // sends the one that failed before.
  const [[, first], [, second]] = removeContact.mock.calls as [[string, string], [string, string]];
  expect(second).toBe(first);
  expect(hub.dialogs.has(peer)).toBe(false);
  expect(await listContacts()).toEqual([]);

  // Of a lost reply the device hears in the list of removals. Whoever is met anew after that can be deleted anew.
  removeContact.mockRejectedValueOnce(new Error('No network'));
  await expect(hub.removal.deleteContact(dialog.contact)).rejects.toThrow('No network');
  await hub.removal.dropRemovedPeer(peer);
  await hub.removal.deleteContact(dialog.contact);
  // The first two calls belong to the earlier deletion. Between these two, dropRemovedPeer
  // discarded the kept name, so a new random one is drawn.
  const [lost, anew] = removeContact.mock.calls.slice(2).map(([, id]) => id);
  expect(anew).not.toBe(lost);
});

test('a test contact is deleted without a server, and nobody during a call', async () => {
  const hub = await startedHub();
  const { dialog, peer } = addDialog(hub, 'a');
  // Slot 0 marks a test contact too, since the check is for undefined and not for a falsy value.
  dialog.contact.testSlot = 0;
  await storeContacts(await getIdentity(), [dialog.contact]);
  hub.calls.enter(peer);
  await expect(hub.removal.deleteContact(dialog.contact)).rejects.toThrow('Сначала завершите текущий звонок.');
  // This one throws at once, while deleteContact, being async, rejects. Hence the two forms of
  // expectation.
  expect(() => hub.removal.removePeerState(peer)).toThrow('Сначала завершите текущий звонок.');
  hub.calls.leave(peer);
  await hub.removal.deleteContact(dialog.contact);
  expect(await listContacts()).toEqual([]);
  expect([...device.disk.keys()].filter(key => key.includes(peer))).toEqual([]);
});

test('closing the chat of a contact who stays keeps what is recorded of them', async () => {
  const hub = await startedHub();
  const { close, peer } = addDialog(hub, 'a');
  hub.seen.noteRead(peer, 1);
  expect(hub.removal.removePeerState(peer)).toBe(true);
  // The first call took out the dialog, so nothing is left to let go of. The read mark doesn't
  // count as something held, and it survives because only dropRemovedPeer makes the hub's parts
  // forget.
  expect(hub.removal.removePeerState(peer)).toBe(false);
  expect(close).toHaveBeenCalled();
  expect(hub.seen.readAt(peer)).toBe(1);
});
