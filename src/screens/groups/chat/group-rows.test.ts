/*
 * Checks which notices shownNotices keeps and in what order.
 */
import { expect, test } from 'vitest';
import { shownNotices } from './group-rows';

const DAY = 86_400_000;
const notice = (id: string, time: number) => ({ id, kind: 'left' as const, name: id, time });

// At equal times the larger id comes first, hence 'b' before 'a'. With `oldest` at day 85, 'c' of
// day 80 falls away.
test('of those who left, the chat tells of the last month, and of no time whose messages are still to come', () => {
  const now = 100 * DAY;
  const notices = [notice('b', 90 * DAY), notice('a', 90 * DAY), notice('c', 80 * DAY), notice('old', 70 * DAY)];
  const shown = (oldest: number) => shownNotices(notices, { now, oldest }).map(({ id }) => id);
  expect([shown(0), shown(85 * DAY)]).toEqual([
    ['c', 'b', 'a'],
    ['b', 'a'],
  ]);
});
