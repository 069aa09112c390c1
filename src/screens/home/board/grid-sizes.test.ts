import { expect, test } from 'vitest';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { GRID_REACH, gridSizes } from './grid-sizes';

/** How many cards stand side by side. */
function columns(count: number, available: number): number {
  const { cardWidth, gap } = gridSizes(count, available);
  return Math.floor((available + 2 * GRID_REACH + gap) / (cardWidth! + gap));
}

test.each([
  [1, 376, 1],
  [2, 376, 2],
  [4, 376, 2],
  [5, 376, 3],
  [40, 376, 3],
  [9, 180, 1],
])('%s favourites in a list %s wide stand in %s columns', (count, width, expected) => {
  expect(columns(count, uiSize(width))).toBe(expected);
});

test('a picture never leaves its card', () => {
  for (const width of [0, 120, 200, 324, 376, 800]) {
    for (let count = 1; count <= 40; count++) {
      const { avatar, cardWidth = uiSize(104), cardInset, cardHeight } = gridSizes(count, width);
      expect(avatar).toBeGreaterThan(0);
      expect(avatar).toBeLessThanOrEqual(Math.min(cardWidth, cardHeight) - 2 * cardInset);
    }
  }
});
