/*
 * Checks the stored blocklist from both sides: what is written to the device for the open profile,
 * and what the hub does to chats when the list changes. The storage tests run against a device
 * fixture that is reset each time, with the server's answers mocked where one is needed. The last
 * test hands keys straight to a started hub.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { device, resetDevice } from '@/core/crypto/profile/device.fixture';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { watchAccountChanges } from '@/model/contacts/account-listeners';
import { openProfile, person, storeContacts } from '@/model/contacts/contacts.fixture';
import { ServerClient } from '@/net/api/client/server-client';
import {
  changeBlockedContact,
  readBlockedContacts,
  refreshBlockedContacts,
  rememberBlockedContacts,
} from './blocked-contacts';
import { addDialog, signIn, startedHub } from './messenger.fixture';

/**
 * Keys of 64 equal letters, in the form the validation accepts unchanged.
 */
const [anna, boris, stranger] = ['a', 'b', 'c'].map(letter => letter.repeat(64)) as [string, string, string];

beforeEach(async () => {
  resetDevice();
  await nativeProfile.initialize();
});

test('the list keeps the names of blocked people, and is written only when it changes', async () => {
  const me = await openProfile();
  await storeContacts(me, [person('a', { name: 'Anna' }), person('b', { name: 'Boris' })]);
  await rememberBlockedContacts([boris, anna]);
  // Boris is no longer handed in as a contact, so his name has to come from the list stored a line
  // earlier. Anna's new name wins over her stored one, because contacts are searched first. The
  // stranger is in neither and gets the first 8 characters of the key.
  await storeContacts(me, [person('a', { name: 'Anna K.' })]);
  const expected = [
    { publicKey: boris, name: 'Boris' },
    { publicKey: anna, name: 'Anna K.' },
    { publicKey: stranger, name: 'Contact cccccccc' },
  ];
  expect(await rememberBlockedContacts([boris, anna, stranger])).toEqual(expected);
  expect(await readBlockedContacts()).toEqual(expected);

  const changed = vi.fn();
  const end = watchAccountChanges(changed);
  // A copy of the disk, taken to show that neither of the next two calls writes: the first brings
  // an equal list, the second is told that it is no longer current.
  const records = [...device.disk];
  await rememberBlockedContacts([boris, anna, stranger]);
  expect(await rememberBlockedContacts([], () => false)).toEqual([]);
  end();
  expect([changed.mock.calls.length, [...device.disk]]).toEqual([0, records]);
});

// The length is one above the limit of 1000. The upper-case key is refused because validation
// doesn't give it back unchanged, while the key of 63 characters makes the validation itself
// throw, hence the other message.
test.each([
  [undefined, 'Сервер вернул неверный чёрный список.'],
  [Array(1001).fill(anna), 'Сервер вернул неверный чёрный список.'],
  [[anna.toUpperCase()], 'Сервер вернул неверный чёрный список.'],
  [['a'.repeat(63)], 'Ключ собеседника'],
])('a list that makes no sense is not stored (%#)', async (list, failure) => {
  await openProfile();
  await rememberBlockedContacts([anna]);
  await expect(rememberBlockedContacts(list)).rejects.toThrow(failure);
  // Anna, stored before, is still there: parsing fails ahead of any write.
  expect(await readBlockedContacts()).toHaveLength(1);
});

test('a profile without a server shows what is stored and blocks nobody', async () => {
  await openProfile();
  const stored = await rememberBlockedContacts([anna]);
  // Without server access nothing is asked, so the refresh falls back to the stored list, whereas
  // a change has nothing to fall back on and throws.
  expect(await refreshBlockedContacts()).toEqual(stored);
  await expect(changeBlockedContact(boris, true)).rejects.toThrow('Сначала подключите профиль к серверу.');
});

test('a list that comes after another profile was opened is not stored there', async () => {
  await signIn('anna');
  // The client is created inside the call, so the method is replaced on the prototype.
  const setBlocked = vi.spyOn(ServerClient.prototype, 'setBlocked').mockResolvedValue({ peers: [boris] });
  expect(await changeBlockedContact(boris, true)).toHaveLength(1);
  // The profile is swapped while the request is under way. The reply then belongs to an identity
  // that is no longer open, and storing it has to fail.
  setBlocked.mockImplementation(async () => {
    await nativeProfile.signOut(true);
    await nativeProfile.finishDeletedProfile();
    await signIn('boris');
    return { peers: [boris, stranger] };
  });
  await expect(changeBlockedContact(stranger, true)).rejects.toThrow('Профиль изменился.');
  expect(await readBlockedContacts()).toEqual([]);
});

test('the chat of somebody who is blocked closes, but not in the middle of a call', async () => {
  const hub = await startedHub();
  const [blocked, other] = [addDialog(hub, 'a'), addDialog(hub, 'b')];
  hub.calls.enter(blocked.peer);
  const before = hub.blocked;
  expect(() => hub.applyBlocklist([blocked.peer])).toThrow('Сначала завершите текущий звонок.');
  // The call is checked before anything is replaced or closed, so a refusal leaves both the set
  // and the two chats as they were.
  expect([hub.blocked, hub.dialogs.size]).toEqual([before, 2]);

  hub.calls.leave(blocked.peer);
  hub.applyBlocklist([blocked.peer]);
  expect([...hub.dialogs.keys()]).toEqual([other.peer]);
  expect(blocked.close).toHaveBeenCalledOnce();
  const { wake } = hub;
  // Forgets the wake-ups of the first block, so that only the repeated one is counted.
  vi.mocked(wake).mockClear();
  const known = hub.blocked;
  hub.applyBlocklist([blocked.peer]);
  // The same object, not merely an equal one: with no new key and no chat to close, the hub
  // neither replaces the set nor wakes.
  expect(hub.blocked).toBe(known);
  expect(wake).not.toHaveBeenCalled();
});
