/*
 * Checks how contacts are sorted and how a new order is numbered, first on plain arrays and then
 * on the stored list. The pure functions give the very same array back when nothing changes, and
 * the last test relies on this to count signals. Contacts are named by the first character of
 * their key, so an expected order reads as a short text.
 */
import { expect, test } from 'vitest';
import type { Identity } from '@/core/crypto/identity';
import { watchAccountChanges } from './account-listeners';
import { listContacts } from './contact-list';
import { arrangeContacts, promoteContact, promoteContactOrder, reorderContacts, sortContacts } from './contact-order';
import type { Contact } from './contact-record';
import { openProfile, person, storeContacts } from './contacts.fixture';

const support = person('0', { name: 'Rivu', service: 'support' });
const keys = (letters: string) => [...letters].map(letter => letter.repeat(64));
const order = (contacts: Contact[]) => contacts.map(contact => contact.publicKey[0]).join('');

test('contacts stand by place, then as people read names, and support comes last', () => {
  const named = [
    support,
    person('1', { name: 'Иван 10' }),
    person('2', { name: ' иван 2' }),
    person('4', { name: 'Ян', listOrder: 0, favoriteOrder: 9 }),
    person('3', { name: 'ИВАН 2' }),
  ];
  // Without a section the places are ignored. Spaces at the edge and upper case make no
  // difference, and 2 comes before 10 as a number.
  expect(order(sortContacts(named))).toBe('23140');
  expect(order(sortContacts(named, 'contacts'))).toBe('42310');
  // Contact 4 leads even with place 9, because the others have no place among the favourites.
  expect(order(sortContacts(named, 'favorites'))).toBe('42310');
});

test('a new order numbers its section and leaves the other alone', () => {
  const list = [
    person('a', { favorite: true, favoriteOrder: 1, listOrder: 4 }),
    person('b', { listOrder: 0, favoriteOrder: 2 }),
    person('c', { listOrder: 1 }),
    person('d'),
  ];
  // The favourite a is not part of this section and keeps 4, and the unknown f takes up no number.
  // So d gets 0, and b and c, which were not named, follow with 1 and 2.
  const arranged = arrangeContacts(list, 'contacts', keys('dfa'));
  expect(arranged.map(contact => contact.listOrder)).toEqual([4, 1, 2, 0]);
  expect(arranged[0]).toBe(list[0]);
  expect(arrangeContacts(arranged, 'contacts', keys('dbc'))).toBe(arranged);
  // Without keys the places of the section are removed, which brings back the order by name. The
  // place of b among the favourites stays.
  const byName = arrangeContacts(list, 'contacts');
  expect(byName).toEqual([list[0], person('b', { favoriteOrder: 2 }), person('c'), person('d')]);
  expect(arrangeContacts(byName, 'contacts')).toBe(byName);
  expect(() => arrangeContacts(list, 'contacts', keys('bb'))).toThrow('Повторяющийся контакт в порядке.');
});

test('a promoted contact comes first, and the others stay as they are shown', () => {
  const list = [support, person('a'), person('b', { favorite: true }), person('c'), person('d', { listOrder: 5 })];
  // The section is shown as d, a, c and support. With c in front, the numbers are c 0, d 1, a 2
  // and support 3.
  const promoted = promoteContactOrder(list, 'c'.repeat(64));
  expect(order(sortContacts(promoted, 'contacts').filter(contact => !contact.favorite))).toBe('cda0');
  expect(promoted.map(contact => contact.listOrder)).toEqual([3, 2, undefined, 0, 1]);
  // In turn: support, a favourite, the contact who is first already, and an unknown key.
  for (const letter of '0bcf') expect(promoteContactOrder(promoted, letter.repeat(64))).toBe(promoted);
});

test('an order is stored once, and only for the profile that it was meant for', async () => {
  const me: Identity = await openProfile();
  await storeContacts(me, [person('a'), person('b')]);
  let signals = 0;
  const stop = watchAccountChanges(() => signals++);
  await promoteContact('b'.repeat(64), 'f'.repeat(64));
  expect(signals).toBe(0);
  await promoteContact('b'.repeat(64), me.publicKey);
  await promoteContact('b'.repeat(64));
  await reorderContacts('contacts', keys('ba'));
  expect(signals).toBe(1);
  // One after another, the three would turn the order round three times and signal each time. A
  // single further signal shows that they are stored together, with the last one deciding.
  await Promise.all(keys('aba').map(key => promoteContact(key)));
  stop();
  expect(signals).toBe(2);
  expect(order(sortContacts(await listContacts(), 'contacts'))).toBe('ab');
});
