/*
 * Pins down the path text and the top of the scale.
 */
import { expect, test } from 'vitest';
import { chartLine, chartTop } from './chart-line';

const MINUTE = 60_000;
const at = (minute: number, value: number | null) => ({ time: minute * MINUTE, value });

test('a line joins what was measured one after the other, and nothing across a gap', () => {
  const points = [at(0, 0), at(2, 50), at(3, null), at(4, 100), at(30, 200), at(60, 100)];
  // Minutes 0 and 2 lie exactly at the longest gap and are joined; the null parts 2 from 4. The
  // value 200 stops at the upper edge, 24.
  expect(chartLine(points, 0, 60 * MINUTE, 100)).toBe('M44.0 134.0 L53.0 79.0 M62.0 24.0 M179.0 24.0 M314.0 24.0');
});

test('the scale ends at the largest value, and never at none', () => {
  expect([chartTop([at(0, 0), at(1, null)], false), chartTop([at(0, 7)], false), chartTop([at(0, 7)], true)]).toEqual([
    1, 7, 100,
  ]);
});
