/*
 * Checks which texts count as private, how a label's kind spreads to the line under it, and how a
 * rectangle is cut to the photo. Coordinates are rounded to four places before comparing, because
 * sums of fractions aren't exact.
 */
import { expect, test } from 'vitest';
import { cleanCopyRegions } from './private-data';
import { normalizeCleanCopyRect } from './rectangles';

const kindOf = (text: string) =>
  cleanCopyRegions([{ text, rect: { x: 0.1, y: 0.1, width: 0.5, height: 0.02 } }], 1000, 1000)[0]?.kind;

// A last digit of 2 breaks the card's sum, and 16 digits are too many for a phone. Thirteen equal
// digits are refused as a card, but fit a phone's 10 to 15.
test.each([
  ['ИНН 7707083893', 'identity'],
  ['Tax ID: 12', 'identity'],
  ['taxidermy for passports', undefined],
  ['ул. Ленина, д. 5', 'address'],
  ['кв.12', 'address'],
  ['д5', undefined],
  ['Сумма к оплате', 'amount'],
  ['4111 1111 1111 1111', 'payment'],
  ['4111-1111-1111-1112', undefined],
  ['write to anna.k@example.org!', 'email'],
  ['anna@home', undefined],
  ['+7 (912) 345-67-89', 'phone'],
  ['1111111111111', 'phone'],
  ['123-45-67', undefined],
  ['Happy birthday', undefined],
])('%s: %s', (text, kind) => {
  expect(kindOf(text)).toBe(kind);
});

test('a label also covers the line below it, and no more than that', () => {
  const line = (text: string, x: number, y: number) => ({ text, rect: { x, y, width: 0.3, height: 0.02 } });
  const blocks = [
    { text: 'Паспорт', rect: { x: 0.1, y: 0.1, width: 0, height: 0.02 } },
    line('Паспорт', 0.1, 0.1),
    line('45-09', 0.1, 0.13),
    line('Anna', 0.1, 0.16),
    line('beside', 0.5, 0.13),
  ];
  // The block without width is dropped, yet ids still count it, so they start at 1. The label ends
  // at 0.12 and allows a gap of 1.6 × 0.02 = 0.032: 0.13 is near enough, 0.16 isn't.
  const regions = cleanCopyRegions(blocks, 1000, 2000);
  expect(regions.map(({ id, kind }) => [id, kind])).toEqual([
    ['auto-1', 'identity'],
    ['auto-2', 'identity'],
  ]);
  const { x, y, width, height } = regions[0]!.rect;
  // The rim is 5 / 1000 = 0.005 at the sides and 4 / 2000 = 0.002 above and below.
  expect([x, y, width, height].map(length => Number(length.toFixed(4)))).toEqual([0.095, 0.098, 0.31, 0.024]);
});

test.each([
  [{ x: 0.5, y: 0.5, width: -0.2, height: -0.1 }, [0.3, 0.4, 0.2, 0.1]],
  [{ x: 0.9, y: 0.1, width: 0.5, height: 0.2 }, [0.9, 0.1, 0.1, 0.2]],
  [{ x: 1.2, y: 0, width: 0.1, height: 0.1 }, undefined],
  [{ x: '0' as unknown as number, y: 0, width: 1, height: 1 }, undefined],
  [undefined, undefined],
])('the part of %o that lies on the photo', (rect, expected) => {
  const found = normalizeCleanCopyRect(rect);
  expect(found && Object.values(found).map(length => Number(length.toFixed(4)))).toEqual(expected);
});
