/*
 * Checks the live record of contacts against a store in memory: which objects survive a new
 * reading, when watchers are told, and what is left after a failed reading or a change of profile.
 * Each test starts from a reset device with an open profile and two stored contacts, then watches,
 * changes what is stored, refreshes and compares snapshots.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { Identity } from '@/core/crypto/identity';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { contactsKey } from '@/core/crypto/profile/stored-keys';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { accountChanged } from './account-listeners';
import { contactBook, findContact } from './contact-book';
import { setContactFavorite } from './contact-list';
import { openProfile, person, storeContacts } from './contacts.fixture';

const [anna, boris] = [person('a'), person('b')];
let me: Identity;

beforeEach(async () => {
  resetDevice();
  me = await openProfile();
  await storeContacts(me, [anna, boris]);
});

/**
 * Calls made during the first reading are cleared, so a test counts what comes after it. The
 * caller has to end the watch with `stop`, because all tests share one `contactBook`.
 */
async function follow() {
  const seen = vi.fn();
  const stop = contactBook.watch(seen);
  await contactBook.refresh();
  seen.mockClear();
  return { seen, stop };
}

test('only the contact who changed is a new object, and only a change is told', async () => {
  const { seen, stop } = await follow();
  const before = contactBook.snapshot().value!;
  accountChanged();
  await contactBook.refresh();
  expect(contactBook.snapshot().value).toBe(before);
  expect(seen).not.toHaveBeenCalled();

  await setContactFavorite(anna.publicKey, true);
  await contactBook.refresh();
  expect(findContact(anna.publicKey)?.favorite).toBe(true);
  // The edit rebuilds Anna's entry, while Boris matches the known one member for member, so the
  // old object goes into the new list.
  expect(findContact(boris.publicKey)).toBe(before[1]);
  expect(seen).toHaveBeenCalledOnce();
  stop();
});

test('what can not be read again stays; a reading that a change has overtaken is followed by another', async () => {
  const { stop } = await follow();
  const stored = keyValueStore.entries.get(contactsKey(me.publicKey))!;
  keyValueStore.entries.set(contactsKey(me.publicKey), 'damaged');
  await contactBook.refresh();
  expect(contactBook.snapshot()).toMatchObject({ isUnreadable: true, value: [anna, boris] });

  // This reading sets out while the entry is still damaged, and the entry is restored a microtask
  // later. If the second call merely shared the first result, `isUnreadable` could stay true.
  const overtaken = contactBook.refresh();
  await Promise.resolve();
  keyValueStore.entries.set(contactsKey(me.publicKey), stored);
  await Promise.all([overtaken, contactBook.refresh()]);
  expect(contactBook.snapshot().isUnreadable).toBe(false);
  stop();
});

test('nobody sees the contacts of the profile before', async () => {
  const { stop } = await follow();
  nativeProfile.changed();
  expect(contactBook.snapshot().value).toBeUndefined();
  await contactBook.refresh();
  expect(contactBook.snapshot().value).toEqual([anna, boris]);
  stop();
  expect(contactBook.snapshot().value).toBeUndefined();
});
