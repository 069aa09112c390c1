/*
 * Checks the pure helpers behind the story viewer, without drawing anything: which entries the
 * playback window holds, what a finger movement asks for, and whether a photo covers the screen.
 * The first two are tables of cases whose first column completes the test's name.
 */
import { expect, test } from 'vitest';
import type { StorySessionEntry } from '@/core/storage/cache/story-buffer';
import { fitOf } from './fit';
import { storyPlaybackWindow } from './playback-window';
import { wishOf } from './wish';

const MB = 2 ** 20;

// Sizes are in megabytes. With [20, 20, 1] the first two reach exactly 40 and still fit, and the
// third would make 41. With [30, 20, 1] the second makes 50 and ends the window, even though the
// last would have fitted.
test.each([
  ['the next two', [5, 5, 5, 5], 0, '012'],
  ['the first after the last', [5, 5, 5, 5], 3, '301'],
  ['no status twice', [5, 5], 1, '10'],
  ['at most 40 MB', [20, 20, 1], 0, '01'],
  ['the one on screen, however large', [50, 1], 0, '0'],
  ['nothing behind one that is too large', [30, 20, 1], 0, '0'],
])('ready are %s', (_, sizes, index, expected) => {
  // Each id is the entry's position, so an expected '301' reads as the order: the fourth entry,
  // then the first and second.
  const entries = sizes.map((size, id) => ({ id: `${id}`, attachment: { bytes: size * MB } }) as StorySessionEntry);
  const ids = storyPlaybackWindow(entries, index).map(({ id }) => id);
  expect(ids.join('')).toBe(expected);
});

// The stage is 300 wide, so a tap left of 90 goes back, as at 80. Swipes ignore time, hence the
// 900 ms one counts. The hold lasts exactly 300 ms, which is no longer a tap, and 35 across is not
// yet a swipe.
test.each([
  ['a tap on the right', [200, 0], [205, 5], 100, 'advance'],
  ['a tap at the left edge', [80, 0], [80, 0], 100, 'previous'],
  ['a swipe to the left', [200, 0], [150, 20], 900, 'next'],
  ['a swipe to the right', [200, 0], [240, 20], 100, 'previous'],
  ['a hold', [200, 0], [200, 0], 300, undefined],
  ['a short way', [200, 0], [235, 0], 100, undefined],
  ['a way down', [200, 0], [240, 60], 100, undefined],
] as const)('%s', (_, [startX, startY], [endX, endY], time, expected) => {
  expect(wishOf({ x: startX, y: startY, time: 0 }, { x: endX, y: endY, time }, 300)).toBe(expected);
});

test('a photo fills a phone, unless most of it would be cut off', () => {
  const phone = { width: 412, height: 915 };
  // To cover 412 × 915, a 3:4 photo grows to about 686 wide and still shows 60%; a square one
  // grows to 915 and would show only 45%. An unknown ratio covers.
  expect([undefined, 3 / 4, 9 / 16, 1, 4 / 3].map(ratio => fitOf(ratio, phone))).toEqual([
    'cover',
    'cover',
    'cover',
    'contain',
    'contain',
  ]);
});
