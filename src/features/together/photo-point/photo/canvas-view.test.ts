/*
 * Checks how a photo is fitted or cut to its frame, and how a pin leans near the edges.
 */
import { expect, test } from 'vitest';
import { canvasView, pinInView, placeInView } from './canvas-view';

/**
 * A ratio of 2 fills the width, 400 × 200; a ratio of 0.5 is held by the height, 150 × 300.
 */
const room = { width: 400, maxHeight: 300 };

test.each([
  ['whole', { ratio: 2, focus: { x: 0.9, y: 0.1 } }, { width: 400, height: 200, left: 0, top: 0 }],
  ['whole and high', { ratio: 0.5, focus: { x: 0.5, y: 0.5 } }, { width: 150, height: 300, left: 0, top: 0 }],
  // 400 × 200 of a photo that is 800 × 200.
  ['cut at its right edge', { ratio: 4, aspect: 2, focus: { x: 0.97, y: 0.5 } }, { left: 400, top: 0 }],
  ['cut in its middle', { ratio: 4, aspect: 2, focus: { x: 0.5, y: 0.5 } }, { left: 200, top: 0 }],
  ['cut at its lower edge', { ratio: 1, aspect: 2, focus: { x: 0.5, y: 0 } }, { left: 0, top: 0 }],
])('a photo is seen %s', (_, photo, expected) => {
  const view = canvasView({ ...room, ...photo });
  expect(view).toMatchObject(expected);
  const { x, y } = placeInView(photo.focus, view);
  expect([x >= 0 && x <= view.width, y >= 0 && y <= view.height]).toEqual([true, true]);
});

test.each([
  [
    { x: 0.5, y: 0.5 },
    { shift: 7, isBelow: false },
  ],
  [
    { x: 0.05, y: 0.2 },
    { shift: 20, isBelow: true },
  ],
  [
    { x: 0.95, y: 0.255 },
    { shift: -20, isBelow: false },
  ],
])('the head of a pin at %o stays in the frame', (point, expected) => {
  expect(pinInView(point, canvasView({ ...room, ratio: 2, focus: point }), 7)).toMatchObject(expected);
});
