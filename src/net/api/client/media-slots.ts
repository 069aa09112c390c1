import { abortError, followSignals } from '@/basics/abort';
import { createPlaces } from '@/basics/places';

const CANCELLED = 'Загрузка отменена.';

/** Shared by all clients: a phone's connection carries two transfers better than many. */
const takePlace = createPlaces(2);

export function mediaAbort(): Error {
  return abortError(CANCELLED);
}

/** Waits for its turn among the transfers. Gives back the function that ends the turn. */
export async function mediaSlot(...signals: readonly (AbortSignal | undefined)[]): Promise<() => void> {
  const { controller, close } = followSignals(...signals);
  try {
    return await takePlace(controller.signal, CANCELLED);
  } finally {
    close();
  }
}

/** A pause between two tries, which an abort ends at once. */
export async function retryPause(
  milliseconds: number,
  ...signals: readonly (AbortSignal | undefined)[]
): Promise<void> {
  const { controller, close } = followSignals(...signals);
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
