/** The status before or after this one, or whichever comes by itself. */
export type Wish = 'previous' | 'next' | 'advance';

/** On the stage, with the time in milliseconds. */
export type Place = { x: number; y: number; time: number };

const SWIPE = 35;
const STEADY = 12;
const LONGEST_TAP_MS = 300;
/** Of the width: a tap there leads back. */
const BACK = 0.3;

/** What a finger asks for that began at one place and leaves at another. Who only held the status asks for nothing. */
export function wishOf(from: Place, to: Place, width: number): Wish | undefined {
  const [x, y] = [Math.abs(to.x - from.x), Math.abs(to.y - from.y)];
  if (x > SWIPE && x > y) return to.x < from.x ? 'next' : 'previous';
  const isTap = x < STEADY && y < STEADY && to.time - from.time < LONGEST_TAP_MS;
  if (!isTap) return undefined;
  return to.x < BACK * width ? 'previous' : 'advance';
}
