import { abortError } from '@/basics/abort';
import { serverControlReadTransport } from '@/net/route/control-read';

const MOST_TRANSFERS = 2;

/** Shared by all clients: a phone's connection carries two transfers better than many. */
let running = 0;
const waiting: (() => void)[] = [];

export function mediaAbort(): Error {
  return abortError('Загрузка отменена.');
}

/** Waits for its turn among the transfers. Gives back the function that ends the turn. */
export async function mediaSlot(...signals: readonly (AbortSignal | undefined)[]): Promise<() => void> {
  const { controller, close } = serverControlReadTransport(...signals);
  const { signal } = controller;
  try {
    if (signal.aborted) throw mediaAbort();
    if (running < MOST_TRANSFERS) running += 1;
    else await turn(signal);
  } finally {
    close();
  }
  let isHeld = true;
  return () => {
    if (!isHeld) return;
    isHeld = false;
    const next = waiting.shift();
    if (next) next();
    else running -= 1;
  };
}

/** A turn is handed over or given up, never both: what was handed over is released by whoever got it. */
function turn(signal: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    const admit = () => {
      signal.removeEventListener('abort', leave);
      resolve();
    };
    const leave = () => {
      waiting.splice(waiting.indexOf(admit), 1);
      reject(mediaAbort());
    };
    signal.addEventListener('abort', leave);
    waiting.push(admit);
  });
}

/** A pause between two tries, which an abort ends at once. */
export async function retryPause(
  milliseconds: number,
  ...signals: readonly (AbortSignal | undefined)[]
): Promise<void> {
  const { controller, close } = serverControlReadTransport(...signals);
  const { signal } = controller;
  let timer: ReturnType<typeof setTimeout> | undefined;
  try {
    if (signal.aborted) throw mediaAbort();
    await new Promise<void>((resolve, reject) => {
      timer = setTimeout(resolve, milliseconds);
      signal.addEventListener('abort', () => reject(mediaAbort()));
    });
  } finally {
    clearTimeout(timer);
    close();
  }
}
