import { throwIfAborted } from '@/basics/abort';
import { createPlaces } from '@/basics/places';

/** Of the whole app: a transfer holds its file in memory, and shares the connection with the others. */
const lanes = { send: createPlaces(1), receive: createPlaces(2) };

const CANCELLED = 'Загрузка отменена.';

/**
 * Runs `task` when its lane has a place, in the order of the calls. An abort takes a waiting one out of the line; a running
 * one has to watch `signal` by itself.
 */
export async function withMediaTransfer<Result>(
  lane: keyof typeof lanes,
  signal: AbortSignal | undefined,
  task: () => Promise<Result>,
): Promise<Result> {
  const leave = await lanes[lane](signal ?? new AbortController().signal, CANCELLED);
  try {
    throwIfAborted(signal, CANCELLED);
    return await task();
  } finally {
    leave();
  }
}
