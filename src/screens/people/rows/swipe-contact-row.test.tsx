/*
 * Drives a contact row with raw touch events and compares what its callbacks were told. Each
 * callback pushes a word to `told`, so the joined text shows both which of them ran and in what
 * order. The list is shared and emptied after each test. Distances are in design units and go
 * through `uiSize`, as the thresholds of the gesture do.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { Text } from 'react-native';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { applyLanguage } from '@/core/i18n/language';
import { windowSize } from '@/platform/window-size';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { SwipeContactRow } from './swipe-contact-row';

type Point = [x: number, y: number];

const { width } = windowSize();
const told: string[] = [];

beforeEach(() => applyLanguage('ru'));
afterEach(() => {
  cleanup();
  vi.restoreAllMocks();
  told.length = 0;
});

function showRow(more: Partial<Parameters<typeof SwipeContactRow>[0]> = {}) {
  render(
    <SwipeContactRow
      name="Anna"
      open={false}
      onReveal={isOpen => told.push(isOpen ? 'open' : 'closed')}
      onFavorite={() => told.push('favourite')}
      onDelete={() => told.push('delete')}
      {...more}
    >
      <Text>row</Text>
    </SwipeContactRow>,
  );
}

/**
 * The index serves as identifier, so the first finger stays the same one from event to event. At
 * the end `touches` is empty, since no finger is left on the screen.
 */
function touch(kind: 'touchStart' | 'touchMove' | 'touchEnd', ...points: Point[]) {
  const target = screen.getByText('row');
  const fingers = points.map(([pageX, pageY], identifier) => ({ identifier, target, pageX, pageY }));
  const touches = kind === 'touchEnd' ? [] : fingers;
  // Fingers come down one after the other.
  const changedTouches = kind === 'touchStart' ? fingers.slice(-1) : fingers;
  act(() => void fireEvent[kind](target, { touches, changedTouches }));
}

/** One finger from `start`; the path counts from there, in units of the design. */
function swipe(start: number, ...path: Point[]) {
  const points = path.map(([x, y]): Point => [start + uiSize(x), uiSize(y)]);
  touch('touchStart', [start, 0]);
  for (const point of points) touch('touchMove', point);
  touch('touchEnd', points.at(-1)!);
}

// The first move of 20 passes the 12 at which a row claims the touch; the second decides. To the
// left 28 is the border, so 27 closes and 30 opens. To the right it is 64, so 60 does nothing and
// 66 counts. At 32 from the edge the room is 0.7 × (32 − 8) = 16.8, raised to the least value 28,
// so 30 is enough. With 80 across and 80 down, 80 is below 1.3 × 80 = 104, and nothing happens.
test.each<[string, number, Point[], string]>([
  [
    'a little to the left',
    200,
    [
      [-20, 0],
      [-27, 0],
    ],
    'closed',
  ],
  [
    'to the left',
    200,
    [
      [-20, 0],
      [-30, 0],
    ],
    'open',
  ],
  [
    'not far enough to the right',
    100,
    [
      [20, 0],
      [60, 0],
    ],
    '',
  ],
  [
    'to the right',
    100,
    [
      [20, 0],
      [66, 0],
    ],
    'closed favourite',
  ],
  [
    'to the right, near the edge of the window',
    width - uiSize(32),
    [
      [20, 0],
      [30, 0],
    ],
    'closed favourite',
  ],
  [
    'to the right, then as far down',
    100,
    [
      [20, 0],
      [80, 80],
    ],
    '',
  ],
  [
    'mostly down, as to scroll',
    200,
    [
      [-20, 20],
      [-60, 60],
    ],
    '',
  ],
])('a swipe %s', (_, start, path, outcome) => {
  showRow();
  swipe(start, ...path);
  expect(told.join(' ')).toBe(outcome);
});

test('a row does only what it can, and a second finger ends the swipe for good', () => {
  showRow({ onFavorite: undefined, allowDelete: false });
  swipe(100, [20, 0], [80, 0]);
  swipe(200, [-20, 0], [-80, 0]);
  cleanup();
  showRow({ disabled: true });
  swipe(200, [-20, 0], [-80, 0]);
  cleanup();
  showRow();
  touch('touchStart', [200, 0]);
  touch('touchMove', [160, 0]);
  // The second finger cancels the swipe. The later move to 100 with one finger would be far enough
  // to open the row, but it is ignored until a new touch begins.
  touch('touchStart', [160, 0], [300, 0]);
  touch('touchMove', [100, 0]);
  touch('touchEnd', [100, 0]);
  expect(told).toEqual([]);
});
