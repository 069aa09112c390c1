import { abortError, throwIfAborted } from './abort';

/**
 * Waits for one of a few slots, in the order of the calls, and gives back the function that frees it again. An abort takes
 * the caller out of the line and fails with `message`.
 */
export type TakeSlot = (signal: AbortSignal, message: string) => Promise<() => void>;

export function createSlots(count: number): TakeSlot {
  const waiting: (() => void)[] = [];
  let taken = 0;
  return async (signal, message) => {
    throwIfAborted(signal, message);
    if (taken < count) taken++;
    else await turn(signal, message);
    let isHeld = true;
    return () => {
      if (!isHeld) return;
      isHeld = false;
      const next = waiting.shift();
      if (next) next();
      else taken--;
    };
  };

  /** A place is handed over or given up, never both: what was handed over is freed by whoever got it. */
  function turn(signal: AbortSignal, message: string): Promise<void> {
    return new Promise((resolve, reject) => {
      const admit = () => {
        signal.removeEventListener('abort', leave);
        resolve();
      };
      const leave = () => {
        waiting.splice(waiting.indexOf(admit), 1);
        reject(abortError(message));
      };
      signal.addEventListener('abort', leave, { once: true });
      waiting.push(admit);
    });
  }
}
