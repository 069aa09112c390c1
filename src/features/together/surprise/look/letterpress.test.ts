/*
 * Checks the height and right edge of wooden titles, and the case where a picture replaces the
 * letters.
 */
import { expect, test } from 'vitest';
import type { HeadingTextBox } from '../../frame/looks/role-dress';
import { rolesPrintRun } from './letterpress';

const box: HeadingTextBox = [18, 251, 349, 45];

// Heights follow from the box size: 1.18 * 45 = 53.1 for one line, plus 1.1 * 45 = 49.5 for the
// second. Zero stands for no run at all.
test.each([
  ['one line', 'Сговорились', box, 53.1],
  ['a second one', ' Сговорились   Сговорились ', box, 102.6],
  ['a word that is wider than its box', 'Сговорились', [0, 0, 224, 55], 64.9],
  ['letters that were never cut', 'Моё дело', box, 0],
  ['nothing', '  ', box, 0],
] as const)('wooden letters: %s', (_, text, place, height) => {
  const run = rolesPrintRun(text, 'mine', place);
  expect(run?.height ?? 0).toBeCloseTo(height);
  for (const { glyph, x, scale } of run?.letters ?? []) expect(x + glyph.w * scale).toBeLessThanOrEqual(place[2]);
});

test('a title that was printed as a whole is a picture', () => {
  const run = rolesPrintRun('Сговорились', 'audience', [15, 78, 359, 53]);
  expect(run).toEqual({ width: 359, height: 70, letters: [], ink: { x: 0, y: 11, width: 339, height: 58 } });
});
