/*
 * Pins down the numbers by which a head gives way to the status bar, and those of the page below
 * it. Most cases use scale 1, so units of frame and screen can be compared directly.
 */
import { expect, test } from 'vitest';
import { activityFrame } from './activity-frame';
import { activityLayout, activityNavigationGeometry, referenceY } from './activity-layout';
import type { ActivityStyle } from './looks/activity-looks';

// The numbers are pairs of source and target. In “workshop” the row from 27.272 to 54.93 has its
// middle at 41.101. An inset of 24 asks for at least 28, so nothing moves; 48 asks for 52, which
// shifts the row by 10.899 and puts the page at 65.829 + 1.
test.each<[ActivityStyle, string, number, boolean, number[]]>([
  ['workshop', 'audience', 0, false, [0, 0, 60, 60]],
  ['workshop', 'audience', 24, false, [0, 0, 27.272, 27.272, 54.93, 54.93, 60, 60]],
  ['workshop', 'audience', 48, false, [0, 0, 27.272, 38.171, 54.93, 65.829, 60, 66.829]],
  ['route', 'viewer', 48, false, [0, 0, 22, 22]],
  ['cinema', 'audience', 24, true, [0, 0, 111, 24]],
])('the head of %s, %s, below %d units of status bar, collapsed: %s', (style, scene, inset, collapsed, expected) => {
  const navigation = activityNavigationGeometry(activityFrame(style, scene), 1, inset, collapsed);
  expect(navigation.flatMap(({ source, target }) => [source, target])).toEqual(
    expected.map(value => expect.closeTo(value, 3)),
  );
});

test('a page begins below the last row, however close that is to the end of the head', () => {
  const frame = activityFrame('cinema', 'audience');
  const navigation = activityNavigationGeometry(frame, 1, 24, false);
  // The row ends at 110.5, and the page keeps one unit of distance from it.
  expect(navigation.at(-1)).toEqual({ source: 111, target: 111.5 });
  // Heights beyond the last point stay at its target.
  expect(referenceY(navigation, 500)).toBe(111.5);
});

test('what stands between two points is moved with them', () => {
  const navigation = activityNavigationGeometry(activityFrame('workshop'), 1, 48, false);
  // Both lie within the row, which keeps its height, so both shift by 10.899.
  expect([referenceY(navigation, 35), referenceY(navigation, 46)]).toEqual([
    expect.closeTo(45.899, 3),
    expect.closeTo(56.899, 3),
  ]);
});

test('a page knows how much higher the screen is than its frame', () => {
  // The frame takes 646 + 6.829 + 20 = 672.829 of the 800.
  const layout = activityLayout(390, 390, 646, 60, 6.829, 48, 800, 20);
  expect([layout.bodyStart, layout.navHeight, layout.extraHeight]).toEqual([
    expect.closeTo(66.829, 3),
    expect.closeTo(18.829, 3),
    expect.closeTo(127.171, 3),
  ]);
  // At half scale, 325 + 5 + 20; without a given height nothing is left over.
  expect(activityLayout(195, 390, 650, 60, 5, 0, undefined, 20)).toMatchObject({ height: 350, extraHeight: 0 });
});
