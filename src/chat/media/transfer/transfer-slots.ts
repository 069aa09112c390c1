import { throwIfAborted } from '@/basics/abort';
import { createSlots } from '@/basics/slots';

/** Of the whole app: a transfer holds its file in memory, and shares the connection with the others. */
const lanes = { send: createSlots(1), receive: createSlots(2) };

const CANCELLED = 'Загрузка отменена.';

/** Gives the place to others while `wait` runs, and takes one again afterwards. */
export type StepAside = (wait: () => Promise<void>) => Promise<void>;

/**
 * Runs `task` when its lane has a place, in the order of the calls. An abort takes a waiting one out of the line; a running
 * one has to watch `signal` by itself.
 */
export async function withMediaTransfer<Result>(
  lane: keyof typeof lanes,
  signal: AbortSignal | undefined,
  task: (stepAside: StepAside) => Promise<Result>,
): Promise<Result> {
  const enter = () => lanes[lane](signal ?? new AbortController().signal, CANCELLED);
  let leave = await enter();
  let isOver = false;
  try {
    throwIfAborted(signal, CANCELLED);
    return await task(async wait => {
      leave();
      await wait();
      leave = await enter();
      if (isOver) leave();
    });
  } finally {
    isOver = true;
    leave();
  }
}
