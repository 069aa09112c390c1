import { giveWay } from './pause';

/** Several short rests, not a long one: a busy device goes through that without having told that its screen still moves. */
const RESTS = 6;
const REST_MS = 50;

let restsLeft = 0;

/** To be called while what is on screen passes too fast to be looked at. */
export function screenPasses(): void {
  if (isScreenStill()) setTimeout(countRest, REST_MS);
  restsLeft = RESTS;
}

function countRest(): void {
  restsLeft--;
  if (!isScreenStill()) setTimeout(countRest, REST_MS);
}

export const isScreenStill = () => restsLeft === 0;

/** Waits until the screen can be looked at: mostly it can. For work that would make it stumble. */
export async function stillScreen(): Promise<void> {
  while (!isScreenStill()) await new Promise(resolve => setTimeout(resolve, REST_MS));
}

const waiting = new Set<() => void>();
let isCalling = false;

/** Calls each in its turn once the screen is still, so that the page stays free in between. Gives back what calls it off. */
export function whenStill(draw: () => void): () => void {
  waiting.add(draw);
  if (!isCalling) void callWaiting();
  return () => void waiting.delete(draw);
}

async function callWaiting(): Promise<void> {
  isCalling = true;
  try {
    while (waiting.size) {
      await stillScreen();
      const [next] = waiting;
      if (next) waiting.delete(next);
      next?.();
      await giveWay();
    }
  } finally {
    isCalling = false;
  }
}
