/*
 * Checks both sources of test contacts against a freshly opened profile: `fillTestContacts`, which
 * fills free slots on the device, and `hydrateTestingContacts`, which marks existing contacts by
 * what the server lists. Every test stores its own contacts first and reads the list back.
 */
import { beforeEach, expect, test } from 'vitest';
import type { Identity } from '@/core/crypto/identity';
import { applyLanguage } from '@/core/i18n/language';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { listContacts } from './contact-list';
import type { Contact } from './contact-record';
import { openProfile, person, storeContacts } from './contacts.fixture';
import { fillTestContacts, hydrateTestingContacts } from './test-contacts';
import { isTestingContactKey } from './unshareable-contacts';

let me: Identity;
beforeEach(async () => {
  keyValueStore.entries.clear();
  me = await openProfile();
});

test.each(['ru', 'en', 'de', 'fr', 'it'])('every free slot gets a test contact, in %s too', async language => {
  applyLanguage(language);
  // Slot 5 is taken, so the first fill adds eleven contacts and the second finds nothing free.
  await storeContacts(me, [person('a'), person('b', { testSlot: 5 })]);
  await fillTestContacts();
  await fillTestContacts();
  const list = await listContacts();
  const slots = list.flatMap(contact => contact.testSlot ?? []);
  // Sorted as numbers, because the default order is that of text and would put 10 before 2.
  expect(slots.sort((one, other) => one - other)).toEqual([0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11]);
  // Slots 0 to 3 become favorites; the contact already in slot 5 doesn't add to them.
  expect(list.filter(contact => contact.favorite)).toHaveLength(4);
  expect(list.slice(1).every(contact => isTestingContactKey(contact.publicKey))).toBe(true);
  // Removal goes by `testSlot` alone, so the stored contact in slot 5 leaves with the generated
  // ones.
  await fillTestContacts(true);
  expect(await listContacts()).toEqual([person('a')]);
});

const photo = 'data:image/png;base64,AAAA';
const marks = { testSlot: 2, accountId: '1'.repeat(32) };
// A custom name stays while the picture is still taken from the server. Once a contact has a
// profile revision, only the marks are added.
test.each<[string, Partial<Contact>, Partial<Contact>]>([
  [
    'that published nothing',
    {},
    { name: 'Test', profileName: 'Test', photo, profilePhoto: photo, photoIsCustom: false },
  ],
  ['with a name of the user’s own', { name: 'Mum', nameIsCustom: true }, { name: 'Mum', profileName: 'Test', photo }],
  ['that published a profile', { name: 'Ada', profileRevision: 5 }, { name: 'Ada', profileRevision: 5 }],
])('the server marks a test account %s', async (_, known, shown) => {
  await storeContacts(me, [person('a', known), person('b')]);
  // The second peer has no slot, so its differing name must not reach the list.
  const peers = [{ publicKey: 'a'.repeat(64), name: 'Test', photo, ...marks }, person('b', { name: 'Not a test' })];
  await hydrateTestingContacts(peers, () => false);
  expect((await listContacts())[0]).toEqual(person('a', known));
  await hydrateTestingContacts(peers);
  const [marked, other] = await listContacts();
  expect(marked).toMatchObject({ ...shown, ...marks });
  expect(other).toEqual(person('b'));
});

// The blank name is refused while the new list is being made, so the stored one stays whole.
test('a bad test account changes nothing', async () => {
  await storeContacts(me, [person('a')]);
  const peer = { publicKey: 'a'.repeat(64), name: ' ', testSlot: 1 };
  await expect(hydrateTestingContacts([peer])).rejects.toThrow('Не удалось прочитать контакты.');
  expect(await listContacts()).toEqual([person('a')]);
});
