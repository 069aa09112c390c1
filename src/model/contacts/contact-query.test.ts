/*
 * Tries queries on one contact; '8912' finds nothing because phones are compared digit for digit,
 * and this one reads 79123456789.
 */
import { expect, test } from 'vitest';
import { contactQueryMatcher } from './contact-query';
import { person } from './contacts.fixture';

const contact = person('a', { name: 'Тётя  Вера', profileName: 'Vera K.', phone: '+7 (912) 345-67-89' });

test.each([
  ['', true],
  ['  тетя вера ', true],
  ['VERA', true],
  ['912 34', true],
  ['8912', false],
  ['( )', false],
  ['Борис', false],
])('somebody who looks for "%s": %s', (query, isFound) => {
  expect(contactQueryMatcher(query)(contact)).toBe(isFound);
});
