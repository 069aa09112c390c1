/*
 * Plays made-up fingers to a stage gesture and compares the log of what it asked for with what is
 * expected. Gesture and model are shared by the tests; the log, the stage and the zoom are renewed
 * before each. Times are plain numbers, so no clock is involved.
 */
import { beforeEach, expect, test } from 'vitest';
import type { Point } from './quick-zoom';
import { createStageGesture, type StageEvents } from './stage-gesture';
import { createMediaZoom } from './zoom-model';

const model = createMediaZoom();
let seen: string[];
let stage: StageEvents;
/**
 * The getter lets the one gesture see the stage that `beforeEach` puts in place.
 */
const gesture = createStageGesture(model, () => stage);

beforeEach(() => {
  seen = [];
  stage = {
    isImage: true,
    width: 400,
    canDismiss: true,
    // Only a next one exists, so a swipe to the right finds nothing.
    hasNeighbour: direction => direction === 1,
    // Led transforms come with each move and would flood the log, so only the others are noted.
    onTransform: ({ scale }, isLed) => isLed || seen.push(`${scale}×`),
    onDrag: () => {},
    onPull: () => {},
    onStep: direction => seen.push(`step ${direction}`),
    onDismiss: () => seen.push('dismiss'),
    onReturn: () => seen.push('return'),
    onTap: () => seen.push('tap'),
    onEnd: () => {},
  };
  model.reset();
  model.layout(400, 800);
});

/** Goes there in two steps, and leaves at once. */
function swipe([x, y]: [number, number], lasted = 200, from: Point = { x: 200, y: 400 }, start = 0) {
  const to = { x: from.x + x, y: from.y + y };
  gesture.begin([from], start);
  gesture.move([{ x: from.x + x / 2, y: from.y + y / 2 }], start + lasted / 2);
  gesture.move([to], start + lasted);
  gesture.lift([], to, start + lasted);
}

// The limits at work: 80 passes the 64 of a swipe and 60 doesn't; slow drags need more than half
// of 400; a pull needs more than 130, or a flick. The flick covers its last 40 in 50 ms, a speed
// of 0.8 against the needed 0.5.
test.each<[string, [number, number], number, string[]]>([
  ['a swipe to the left', [-80, 20], 200, ['step 1']],
  ['one that is too short', [-60, 0], 200, ['return']],
  ['a slow one', [-150, 0], 1000, ['return']],
  ['a slow one beyond the middle', [-210, 0], 1000, ['step 1']],
  ['one to where nothing is', [120, 0], 200, ['return']],
  ['a pull down', [10, 140], 1000, ['dismiss']],
  ['a flick down', [10, 80], 100, ['dismiss']],
  ['a short pull', [10, 80], 1000, ['return']],
  ['a pull up', [10, -140], 200, []],
])('%s', (_, travel, lasted, outcome) => {
  swipe(travel, lasted);
  expect(seen).toEqual(outcome);
});

test('two taps enlarge a photo where they are, and two more put it back', () => {
  swipe([0, 0], 50);
  expect(seen).toEqual([]);
  swipe([4, 0], 50, { x: 200, y: 400 }, 200);
  swipe([0, 0], 50, { x: 200, y: 400 }, 1000);
  swipe([0, 0], 50, { x: 200, y: 400 }, 1200);
  // Too far apart, too late, and too slow.
  swipe([0, 0], 50, { x: 200, y: 400 }, 2000);
  // 30 apart, where 28 is allowed. The next tap ends 400 ms after this one, and the last is held
  // for 300 ms.
  swipe([0, 0], 50, { x: 230, y: 400 }, 2100);
  swipe([0, 0], 50, { x: 230, y: 400 }, 2500);
  swipe([0, 0], 300, { x: 230, y: 400 }, 2600);
  expect(seen).toEqual(['2×', '1×']);
});

test('a video takes a single still finger for a tap, and none that is left of two', () => {
  stage.isImage = false;
  swipe([5, 5], 100);
  expect(seen).toEqual(['tap']);
  gesture.begin([{ x: 100, y: 100 }], 0);
  gesture.begin(
    [
      { x: 100, y: 100 },
      { x: 200, y: 100 },
    ],
    10,
  );
  // The second finger has ended the chance of a tap, so the lift of the remaining one adds
  // nothing.
  gesture.lift([{ x: 100, y: 100 }], { x: 200, y: 100 }, 50);
  gesture.lift([], { x: 100, y: 100 }, 60);
  expect(seen).toEqual(['tap']);
});
