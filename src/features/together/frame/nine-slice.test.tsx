/*
 * Checks how `nineSlices` cuts a picture into windows on a box: the usual nine, fewer when the box
 * is too low or has no width, and one when there are no edges.
 */
import { expect, test } from 'vitest';
import { nineSlices } from './nine-slice';

const art = { source: 0, width: 100, height: 60, left: 23, top: 23, right: 23, bottom: 23 };

const windows = (width: number, height: number, edges = art) =>
  nineSlices({ art: edges, width, height, scale: 1 }).map(({ window }) => [window.left, window.top]);

test('the edges keep their size, and what is between them is stretched', () => {
  const slices = nineSlices({ art, width: 300, height: 200, scale: 1 });
  expect(slices).toHaveLength(9);
  // `toEqual` tells -0 from 0, hence the signs.
  expect(slices[0]!.picture).toEqual({ left: -0, top: -0, width: 100, height: 60 });
  // Between its edges the picture has 54 by 14, and the box 254 by 154, so it grows about 4.7
  // times across and 11 times down.
  const [across, down] = [(300 - 46) / 54, (200 - 46) / 14];
  const middle = slices[4]!.picture;
  expect(middle.width).toBeCloseTo(100 * across);
  expect(middle.height).toBeCloseTo(60 * down);
  expect(middle.left).toBeCloseTo(-23 * across);
  // The last ones end with the box, the others reach a pixel into the next.
  expect(slices.map(({ window }) => window.left + window.width).slice(0, 3)).toEqual([24, 278, 300]);
});

test('a box too low for both edges has each of them at half its height, and nothing between them', () => {
  // Both edges need 46 and the box has 40, so each gets 20 and the middle row drops out, leaving
  // six windows.
  expect(windows(300, 40)).toEqual([
    [0, 0],
    [23, 0],
    [277, 0],
    [0, 20],
    [23, 20],
    [277, 20],
  ]);
  expect(windows(0, 40)).toEqual([]);
});

test('a picture without edges is stretched as a whole', () => {
  expect(windows(300, 40, { ...art, left: 0, top: 0, right: 0, bottom: 0 })).toEqual([[0, 0]]);
});
