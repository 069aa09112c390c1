import { abortError, followSignals } from '@/basics/abort';
import { pause } from '@/basics/pause';
import { createSlots } from '@/basics/slots';

const CANCELLED = 'Загрузка отменена.';

/** Shared by all clients: a phone's connection carries two transfers better than many. */
const takeSlot = createSlots(2);

export function mediaAbort(): Error {
  return abortError(CANCELLED);
}

/** Waits for its turn among the transfers. Gives back the function that ends the turn. */
export async function mediaSlot(...signals: readonly (AbortSignal | undefined)[]): Promise<() => void> {
  const { controller, close } = followSignals(...signals);
  try {
    return await takeSlot(controller.signal, CANCELLED);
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
  try {
    await pause(milliseconds, controller.signal, CANCELLED);
  } finally {
    close();
  }
}
