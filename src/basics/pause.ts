import { raceAbort } from './abort';

/** Gives others their turn: long work that never does keeps people from seeing and touching anything. */
export const giveWay = (): Promise<void> => new Promise(resolve => setTimeout(resolve));

/** An abort ends it at once, as an AbortError of `message`. */
export async function pause(milliseconds: number, signal: AbortSignal, message: string): Promise<void> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const time = new Promise<void>(resolve => {
    timer = setTimeout(resolve, milliseconds);
  });
  try {
    await raceAbort(time, signal, message);
  } finally {
    clearTimeout(timer);
  }
}

/**
 * How long a pause still lasts that ends at this moment and was never longer than `longest`. One with more left began before the
 * device's clock was put back: it is over. An infinite one never is.
 */
export function pauseLeft(until: number, longest: number): number {
  const left = Math.max(0, until - Date.now());
  return left > longest && Number.isFinite(left) ? 0 : left;
}

/** What was to be tried again later may be tried at once; what waits for the user still does. */
export function endPauses(pauses: Map<string, number>): void {
  for (const [id, until] of pauses) if (Number.isFinite(until)) pauses.delete(id);
}
