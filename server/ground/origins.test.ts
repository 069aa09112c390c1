/*
 * Checks how addresses are cut down to networks, and how much unfinished content one person and
 * all together may hold.
 */
import { expect, test } from 'vitest';
import { createBodyRoom } from './body-room';
import { networkOf } from './origins';

// IPv6 keeps its first four groups once `::` is filled up: `2001:db8::6` names three groups, so
// five zeros go between them.
test.each([
  ['192.0.2.7', '192.0.2.7'],
  ['::ffff:192.0.2.7', '192.0.2.7'],
  ['2001:db8:1:2:3:4:5:6', '2001:db8:1:2'],
  ['2001:db8::6', '2001:db8:0:0'],
  ['2001:db8:1:2::', '2001:db8:1:2'],
  ['::1', '0:0:0:0'],
])('%s belongs to the network %s', (address, network) => {
  expect(networkOf(address)).toBe(network);
});

test('unfinished bodies of one person or of all have a limit, until they end', () => {
  const room = createBodyRoom();
  const most = 2 ** 26;
  room.take('a', most);
  expect(() => room.take('a', 1)).toThrow('Слишком много');
  for (const other of ['b', 'c', 'd']) room.take(other, most);
  // Four people hold 2 ** 28 together by now: the sum refuses this newcomer, not a share of their
  // own.
  expect(() => room.take('e', 2 ** 17)).toThrow('Слишком много');
  room.free('a', most);
  room.take('e', most);
});

test('a few who never end what they send keep neither photos nor texts from others', () => {
  const room = createBodyRoom();
  const fill = (holders: number) => {
    for (let holder = 0; holder < holders; holder++) {
      expect(() => {
        for (;;) room.take(`${holder}`, 2 ** 16);
      }).toThrow();
    }
  };
  // These six stay full: the next call begins with the same names.
  fill(6);
  room.take('Anna', 2 ** 20);
  fill(100);
  room.take('Boris', 2 ** 16);
});
