import { followSignals, raceAbort, throwIfAborted } from '@/basics/abort';
import { MediaV2ReceiveRequestTimeout, TRANSFER_CANCELLED } from './failures';

const INACTIVITY_MS = 8000;

/** Gets the function that tells of activity when the request starts, and nothing when it has ended. */
export type ActivityHook = (mark: (() => void) | undefined) => void;

/**
 * One request of a receiver, with a time limit. Its signal is raised when it ends, in whichever way: what the operation still
 * gets after that is its own to free.
 */
export async function receiveRequest<Result>(
  parent: AbortSignal,
  limitMs: number,
  operation: (signal: AbortSignal) => Promise<Result>,
  onActivity?: ActivityHook,
): Promise<Result> {
  throwIfAborted(parent, TRANSFER_CANCELLED);
  const { controller, close } = followSignals(parent);
  let timer: ReturnType<typeof setTimeout> | undefined;
  let idleTimer: ReturnType<typeof setTimeout> | undefined;
  const timeOut = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new MediaV2ReceiveRequestTimeout()), limitMs);
    const mark = () => {
      clearTimeout(idleTimer);
      idleTimer = setTimeout(() => reject(new MediaV2ReceiveRequestTimeout(true)), INACTIVITY_MS);
    };
    if (!onActivity) return;
    mark();
    onActivity(mark);
  });
  try {
    return await raceAbort(Promise.race([operation(controller.signal), timeOut]), parent, TRANSFER_CANCELLED);
  } finally {
    onActivity?.(undefined);
    clearTimeout(timer);
    clearTimeout(idleTimer);
    close();
    controller.abort();
  }
}
