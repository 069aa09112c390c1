import { giveWay } from './pause';

const REST_MS = 300;

let passedAt = Number.NEGATIVE_INFINITY;

/** To be called while what is on screen passes too fast to be looked at. */
export function screenPasses(): void {
  passedAt = performance.now();
}

export const isScreenStill = () => performance.now() - passedAt >= REST_MS;

/** Waits until the screen can be looked at: mostly it can. For work that would make it stumble. */
export async function stillScreen(): Promise<void> {
  while (!isScreenStill()) {
    await new Promise(resolve => setTimeout(resolve, passedAt + REST_MS - performance.now()));
  }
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
