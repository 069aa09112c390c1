/*
 * Checks the names of days across a New Year, where yesterday already belongs to another year, and
 * the wait until the calendar is read again.
 */
import { expect, test } from 'vitest';
import { chatCalendarDelay, createChatDayLabels } from './day-labels';

/**
 * Takes months from 1, as people write them, while `Date` counts from 0; noon unless an hour is
 * given.
 */
const at = (year: number, month: number, day: number, hour = 12) => new Date(year, month - 1, day, hour).getTime();
const labels = createChatDayLabels(at(2027, 1, 1), 'de-DE', '', 'Heute', 'Gestern');

test.each([
  ['the first moment of today', at(2027, 1, 1, 0), 'Heute'],
  ['the last hour of the old year', at(2026, 12, 31, 23), 'Gestern'],
  ['a day of the old year', at(2026, 12, 30), '30. Dezember 2026'],
  ['a day of this year', at(2027, 1, 3), '3. Januar'],
])('%s', (_, time, label) => {
  expect(labels.label(time)).toBe(label);
});

test('the calendar is looked at right after midnight, and once a minute', () => {
  expect(chatCalendarDelay(at(2027, 1, 1))).toBe(60_000);
  // Half a second is left, and one millisecond more lands after midnight: 500 + 1. From noon it
  // would be twelve hours, which the limit cuts to 60 000.
  expect(chatCalendarDelay(at(2027, 1, 2, 0) - 500)).toBe(501);
});
