/*
 * Checks the arithmetic of `menuPlace` without rendering a menu.
 */
import { expect, test } from 'vitest';
import { menuPlace } from './anchored-menu';

const window = { width: 400, height: 800 };
const insets = { top: 20, bottom: 30 };

// In the first row 800 - 30 - 140 - 8 leaves 622 below. In the second only 122 is left, under 192,
// while 572 is free above, so the menu opens upwards. In the last 32 below still beats 2 above,
// and the height is raised to 44.
test.each([
  ['below', { x: 100, y: 100, width: 200, height: 40 }, window, { left: 100, width: 200, maxHeight: 622, top: 145 }],
  [
    'above, near the end',
    { x: 100, y: 600, width: 200, height: 40 },
    window,
    { left: 100, width: 200, maxHeight: 572, bottom: 205 },
  ],
  [
    'inside the right edge',
    { x: 360, y: 100, width: 30, height: 40 },
    window,
    { left: 226, width: 166, maxHeight: 622, top: 145 },
  ],
  [
    'inside the left edge',
    { x: 0, y: 100, width: 30, height: 40 },
    window,
    { left: 8, width: 166, maxHeight: 622, top: 145 },
  ],
  [
    'in a narrow window',
    { x: 0, y: 100, width: 30, height: 40 },
    { width: 150, height: 800 },
    { left: 8, width: 134, maxHeight: 622, top: 145 },
  ],
  [
    'with hardly any room',
    { x: 0, y: 30, width: 200, height: 700 },
    window,
    { left: 8, width: 200, maxHeight: 44, top: 735 },
  ],
])('a menu stands %s', (_, anchor, size, place) => {
  expect(menuPlace(anchor, size, insets)).toEqual(place);
});
