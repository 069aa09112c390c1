import { expect, test } from 'vitest';
import { person } from '@/model/contacts/contacts.fixture';
import { boardSections, movedOnto } from './sections';

const contacts = [
  person('a', { service: 'support', favorite: true }),
  person('b', { favorite: true, favoriteOrder: 1 }),
  person('c', { favorite: true, favoriteOrder: 0 }),
  person('d', { favorite: true, favoriteOrder: 2 }),
  person('e', { listOrder: 1 }),
  person('f', { listOrder: 0 }),
];

test.each([
  ['favourites stand apart, blocked people and the support at the end', 'd', false, 'cb', 'feda'],
  ['who is searched for stands in one list, by name', 'b', true, '', 'cdefba'],
])('%s', (_, blocked, isSearching, favorites, rows) => {
  const sections = boardSections(contacts, new Set([blocked.repeat(64)]), isSearching);
  const names = [sections.favorites, sections.contacts].map(section => section.map(({ name }) => name).join(''));
  expect(names).toEqual([favorites, rows]);
});

test.each([
  ['c', 'a', 'cabde'],
  ['a', 'c', 'bcade'],
  ['a', 'e', 'bcdea'],
  ['a', 'x', 'abcde'],
])('"%s" dropped on "%s" gives the order "%s"', (key, target, order) => {
  expect(movedOnto([...'abcde'], key, target).join('')).toBe(order);
});
