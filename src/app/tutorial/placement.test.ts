/*
 * Checks the geometry of `placeTutorial` with plain numbers, without rendering. The tables cover
 * which side of the target the card takes, when there is no place, and how it avoids other
 * rectangles; the last test follows the arrow's points.
 */
import { expect, test } from 'vitest';
import { placeTutorial, type Rectangle } from './placement';

const area = { x: 10, y: 10, width: 300, height: 600 };
/**
 * The default target has its centre at x 125, so a card 200 wide starts at 125 - 100 = 25.
 */
const place = (target: Partial<Rectangle>, width = 200, height = 100) =>
  placeTutorial(area, { x: 100, y: 300, width: 50, height: 50, ...target }, width, height);

// Heights 79 and 80 lie on both sides of the limit for low targets: below gives 300 + 79 + 24 =
// 403, above gives 300 - 100 - 24 = 176. Likewise x 9 is just within the tolerance of 1 around the
// area, and 8.9 is not.
test.each<[string, Partial<Rectangle>, number, number, object | undefined]>([
  ['below a low target', { height: 79 }, 200, 100, { x: 25, y: 403 }],
  ['above a high one', { height: 80 }, 200, 100, { x: 25, y: 176 }],
  ['above what stands at the lower edge', { y: 560 }, 200, 100, { x: 25, y: 436 }],
  ['beside what leaves no room above and below', { x: 10, y: 10, height: 600 }, 200, 100, { x: 84, y: 260 }],
  ['on its left', { x: 260, y: 10, height: 600 }, 200, 100, { x: 36, y: 260 }],
  ['nowhere beside a target that fills the area', { x: 10, y: 10, width: 300, height: 600 }, 200, 100, undefined],
  ['nowhere when it is wider than the area', {}, 301, 100, undefined],
  ['still at a target on the edge', { x: 9 }, 200, 100, { x: 10, y: 374 }],
  ['not at one that is cut off', { x: 8.9 }, 200, 100, undefined],
  ['not at one that has no size', { width: 0 }, 200, 100, undefined],
  ['not at one that could not be measured', { x: Number.NaN }, 200, 100, undefined],
])('a hint lies %s', (_, target, width, height, expected) => {
  const card = place(target, width, height)?.card;
  if (expected) expect(card).toMatchObject(expected);
  else expect(card).toBeUndefined();
});

// Each number is the top of another rectangle 50 high. In the second row 474 is 400 + 50 + 24; in
// the last every place is taken or outside, so the first choice, 350 + 24 = 374, wins.
test.each<[string, number[], number]>([
  ['on the other side of it', [400], 196],
  ['further down', [200, 400, 590], 474],
  ['over it when nothing else is left', [200, 400, 500], 374],
])('where people need something else a hint lies %s', (_, places, expected) => {
  const target = { x: 100, y: 300, width: 50, height: 50 };
  const others = places.map(y => ({ ...target, y }));
  expect(placeTutorial(area, target, 200, 80, 24, area, others)?.card.y).toBe(expected);
});

test('the arrow leads from the card to the target, and bends', () => {
  const { start, end, direction, curve, head } = place({})!;
  expect([start, end, direction]).toEqual([
    { x: 125, y: 371 },
    { x: 125, y: 355 },
    { x: 0, y: -1 },
  ]);
  // The way is 371 - 355 = 16 long, so the bend is a third of it, less than its cap of 12.
  expect(curve).toBe(`M125 371 Q${125 - 16 / 3} 363 125 355`);
  expect(head).toMatch(/^M[\d.]+ [\d.]+ L125 355 L[\d.]+ [\d.]+$/);
});
