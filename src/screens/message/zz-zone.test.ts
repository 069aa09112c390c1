/*
 * Checks day keys, day labels and waiting times against fixed moments.
 */
import { expect, test } from 'vitest';
import { chatCalendar, chatCalendarDelay, createChatDayLabels } from './days/day-labels';
// `now` is 22:30 UTC on 29 March, already 00:30 on 30 March in Berlin's summer time. The first two
// labelled moments are 40 minutes apart, on both sides of a midnight there.
test('14', () => {
  const now = 1774823400000;
  expect(chatCalendar(now, 'Europe/Berlin').key).toBe('2026:2:30:-120:Europe/Berlin');
  const l = createChatDayLabels(now, 'en-GB', '', 'T', 'Y');
  expect([1774740600000, 1774738200000, 1767221999999].map(l.label)).toEqual(['Y', '28 March', '31 December 2025']);
  expect([chatCalendarDelay(1774907970000), chatCalendarDelay(now)]).toEqual([30001, 60000]);
});
