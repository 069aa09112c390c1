/*
 * Checks that the search in the list of calls goes by the name in the log as well as by the
 * contact, and keeps the order of the list.
 */
import { expect, test } from 'vitest';
import { person } from '@/model/contacts/contacts.fixture';
import type { CallLogEntry } from './call-log-entry';
import { filterCallLogs } from './call-log-filter';

const call = (peer: string, name: string, reason = 'Звонок завершён') =>
  ({ id: `${peer}${name}`, peer: peer.repeat(64), name, reason }) as CallLogEntry;

const logs = [call('a', 'Алёна'), call('b', 'Boris', 'Пропущенный звонок'), call('a', 'Алёна', 'Пропущенный звонок')];
const contacts = [person('a', { name: 'Mama', phone: '+49 170 1234567' }), person('b', { name: 'Boris' })];

// 'mama' stands in no log entry: calls 0 and 2 are found through the key of contact `a`. '(170)
// 12' finds the same two, and `missedOnly` leaves 2.
test.each<[query: string, missedOnly: boolean, found: number[]]>([
  ['АЛЕНА', false, [0, 2]],
  ['mama', false, [0, 2]],
  ['(170) 12', true, [2]],
  ['', true, [1, 2]],
  ['Clara', false, []],
])('%j finds calls by the name they had, and by name and phone of the contact', (query, missedOnly, found) => {
  expect(filterCallLogs(logs, contacts, query, missedOnly)).toEqual(found.map(place => logs[place]));
});

test('the whole list stays the same object', () => {
  expect(filterCallLogs(logs, contacts, ' ', false)).toBe(logs);
});
