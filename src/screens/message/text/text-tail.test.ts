/*
 * Checks when the time needs a place below the text, and how far a text may be lowered when its
 * last line holds only the time. The cases start from one layout that allows it and spoil one
 * condition each.
 */
import { expect, test } from 'vitest';
import { messageTailTrim, needsSeparateMessageTail, type TextLayout } from './text-tail';

const line = (y: number, width: number, isTail = false) => ({ x: 0, y, width, height: 30, isTail });
const wrapped: TextLayout = {
  lines: [line(0, 200), line(30, 60, true)],
  text: { width: 200, height: 60 },
  room: { x: 0, y: 50, width: 60, height: 1 },
};

// In `wrapped` the last line is 30 high and the time needs 14 with a gap of 2: 30 - 14 + 2 = 18. A
// time of 2 isn't higher than the gap, so nothing is trimmed.
test.each<[string, TextLayout | undefined, number, number]>([
  ['the time alone on its line', wrapped, 14, 18],
  ['nothing measured', undefined, 14, 0],
  ['a time as high as the gap', wrapped, 2, 0],
  ['words before the time', { ...wrapped, lines: [line(0, 200), line(30, 120)] }, 14, 0],
  ['one line', { ...wrapped, lines: [line(0, 60, true)] }, 14, 0],
  ['room that is not at the beginning', { ...wrapped, room: { ...wrapped.room, x: 20 } }, 14, 0],
  ['lines of another layout', { ...wrapped, text: { width: 200, height: 90 } }, 14, 0],
])('%s', (_, layout, metaHeight, trim) => {
  expect(messageTailTrim(layout, metaHeight, 2)).toBe(trim);
});

// The last text has Latin letters alone, but its direction sign is enough.
test('right-to-left texts keep the time apart', () => {
  expect(['hi', 'привет', 'שלום', 'مرحبا', 'a\u202eb'].map(needsSeparateMessageTail)).toEqual([
    false,
    false,
    true,
    true,
    true,
  ]);
});
