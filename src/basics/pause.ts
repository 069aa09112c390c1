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
