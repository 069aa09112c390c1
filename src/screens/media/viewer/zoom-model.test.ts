/*
 * Checks the zoom model on a stage of 400 by 800: how far content can be moved, and how pinches
 * and changes of fingers carry over.
 */
import { expect, test } from 'vitest';
import { createMediaZoom } from './zoom-model';

test.each([
  ['before its shape is known', undefined, 2, { x: 200, y: 400 }],
  ['a wide photo', 2, 4, { x: 600, y: 0 }],
  ['a tall photo', 0.25, 4, { x: 200, y: 1200 }],
])('%s is moved until its edge meets that of the stage', (_, aspect, scale, most) => {
  // A photo of aspect 2 rests at 400 by 200 and is 1600 by 800 at scale 4, so x may reach (1600 -
  // 400) / 2 = 600 and y stays 0.
  const model = createMediaZoom();
  model.layout(400, 800, aspect);
  model.zoom(scale);
  model.begin([{ x: 0, y: 0 }]);
  expect(model.move([{ x: 5000, y: 5000 }])).toEqual({ scale, ...most });
});

test('two fingers keep what they hold, and one that is lifted makes nothing jump', () => {
  const model = createMediaZoom();
  model.layout(400, 800);
  model.begin([
    { x: 100, y: 400 },
    { x: 200, y: 400 },
  ]);
  const pinched = model.move([
    { x: 50, y: 420 },
    { x: 250, y: 420 },
  ]);
  // What was under the middle of both, 50 to the left of the stage's middle, still is.
  expect(pinched).toEqual({ scale: 2, x: 50, y: 20 });
  expect(model.move([{ x: 250, y: 420 }])).toEqual(pinched);
  expect(model.move([{ x: 240, y: 420 }])).toEqual({ scale: 2, x: 40, y: 20 });
  model.begin([
    { x: 0, y: 0 },
    { x: 1, y: 0 },
  ]);
  // The distance grows from 1 to 300, far past the limit, so the scale stops at 4.
  expect(
    model.move([
      { x: 0, y: 0 },
      { x: 300, y: 0 },
    ]).scale,
  ).toBe(4);
  expect(model.zoom(0.2)).toEqual({ scale: 1, x: 0, y: 0 });
});
