/*
 * Checks the crop arithmetic with a photo of 4000 by 3000 points, whose numbers can be followed by
 * hand. The cases cover the first cut for each variant, the limits of zoom and position, and
 * moving and pinching inside a square frame.
 */
import { expect, test } from 'vitest';
import {
  clampPhotoCrop,
  cropPhotoRect,
  initialPhotoCrop,
  type PhotoVariant,
  panPhotoCrop,
  photoCropLayout,
  zoomPhotoCrop,
} from './crop-geometry';

const photo = { width: 4000, height: 3000 };
const whole = initialPhotoCrop();

// The cover takes the full width, 4000 / (1000 / 360) = 1440 high, and starts at 1500 - 720 = 780.
// A photo of one point still gives one whole point, though the cover's height of 0.36 would round
// to 0.
test.each<[PhotoVariant, { width: number; height: number }, number[]]>([
  ['avatar', photo, [500, 0, 3000, 3000]],
  ['cover', photo, [0, 780, 4000, 1440]],
  ['wallpaper', photo, [1156, 0, 1688, 3000]],
  ['avatar', { width: 1, height: 1 }, [0, 0, 1, 1]],
  ['cover', { width: 1, height: 1 }, [0, 0, 1, 1]],
  ['wallpaper', { width: 1, height: 1 }, [0, 0, 1, 1]],
])('at first %s takes the middle of %o', (variant, size, rect) => {
  const { originX, originY, width, height } = cropPhotoRect(size, variant, whole);
  expect([originX, originY, width, height]).toEqual(rect);
});

test('no part reaches out of the photo', () => {
  // Zoom 2 leaves 1500 by 1500 points, so the middle stays at least 750 / 4000 = 0.1875 from the
  // sides and 750 / 3000 = 0.25 from top and bottom.
  expect(clampPhotoCrop(photo, 'avatar', { zoom: 2, centerX: 0, centerY: 1 })).toEqual({
    zoom: 2,
    centerX: 0.1875,
    centerY: 0.75,
  });
  expect(clampPhotoCrop(photo, 'avatar', { zoom: Number.NaN, centerX: Number.NaN, centerY: 0.5 })).toEqual(whole);
  expect(zoomPhotoCrop(photo, 'avatar', whole, 10).zoom).toBe(8);
  expect(zoomPhotoCrop(photo, 'avatar', whole, 0.5).zoom).toBe(1);
  expect(() => clampPhotoCrop({ width: 0, height: 3 }, 'avatar', whole)).toThrow('Не удалось определить размер');
});

test('a photo follows the finger, and what is pinched stays under it', () => {
  const frame = { width: 300, height: 300 };
  const close = { zoom: 4, centerX: 0.5, centerY: 0.5 };
  // By its whole width: the next part of the photo, 750 points further.
  expect(panPhotoCrop(photo, 'avatar', close, -300, 0, frame)).toEqual({ ...close, centerX: 0.6875 });
  // A frame without size can't scale the movement, so the crop stays as it was.
  expect(panPhotoCrop(photo, 'avatar', close, -300, 0, { width: 0, height: 0 })).toEqual(close);

  const focus = { x: 0.8, y: 0.3 };
  // Which place of the photo, in fractions, lies under the focus.
  const under = (crop: typeof close) => {
    const { left, top, width, height } = photoCropLayout(photo, 'avatar', crop, frame);
    return [(focus.x * frame.width - left) / width, (focus.y * frame.height - top) / height];
  };
  const closer = zoomPhotoCrop(photo, 'avatar', close, 6, focus);
  expect(closer.zoom).toBe(6);
  for (const [index, place] of under(close).entries()) expect(under(closer)[index]).toBeCloseTo(place);
});
