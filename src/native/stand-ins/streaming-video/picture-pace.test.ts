import { expect, test } from 'vitest';
import { createPicturePace, SPARE_SECONDS } from './picture-pace';

const FRAME_RATE = 24;
const SECONDS = 300;
/** An encoder has begun with the next fragment by the time that one is written. */
const FRAGMENT_SECONDS = 2;

/** How many pictures each second shows, and for how many seconds there is room left. `times` is what all of them would take. */
function film(times: readonly number[]) {
  let left = SECONDS + SPARE_SECONDS + 5;
  const pace = createPicturePace(left, SECONDS, 1);
  let encoded = 0;
  const shown = times.map((each, second) => {
    let pictures = 0;
    for (let frame = 0; frame < FRAME_RATE; frame++) if (pace.isNext(second + frame / FRAME_RATE)) pictures++;
    if (second % FRAGMENT_SECONDS === 1) {
      pace.take(encoded);
      left -= encoded;
      encoded = 0;
    }
    encoded += (each * pictures) / FRAME_RATE;
    return pictures;
  });
  return { shown, left: left - encoded };
}

/** A film of which the encoder keeps to its rate, but for the seconds from `start`. */
const calmBut = (start: number, end: number, times: number) => Array<number>(SECONDS).fill(1).fill(times, start, end);

test.each([
  {
    name: 'an ordinary film shows all of them, and a short burst, too',
    times: calmBut(100, 102, 4),
    least: 24,
    last: 24,
  },
  { name: 'a film full of motion shows some all the time', times: calmBut(0, SECONDS, 3), least: 7, last: 7 },
  { name: 'after half a minute of confetti it shows all again', times: calmBut(100, 130, 3), least: 7, last: 24 },
  { name: 'with noise at its end it still fits', times: calmBut(SECONDS - 10, SECONDS, 6), least: 0, last: 0 },
])('$name', ({ times, least, last }) => {
  const { shown, left } = film(times);
  expect(left).toBeGreaterThan(0);
  expect(Math.min(...shown)).toBeGreaterThanOrEqual(least);
  expect(shown.at(-1)).toBeGreaterThanOrEqual(last);
});
