/** A cancellation. Callers tell it from a failure by the name "AbortError", never by the text. */
export function abortError(message: string): Error {
  const error = new Error(message);
  error.name = 'AbortError';
  return error;
}

export function isAbortError(error: unknown): boolean {
  return error instanceof Error && error.name === 'AbortError';
}

export function throwIfAborted(signal: AbortSignal | undefined, message: string): void {
  if (signal?.aborted) throw abortError(message);
}

/**
 * Settles with `work`, or fails with an AbortError of `message` as soon as `signal` fires.
 * The work itself goes on: who started it must stop it. Its late failure is not reported as unhandled.
 */
export function raceAbort<Result>(
  work: Promise<Result>,
  signal: AbortSignal | undefined,
  message: string,
): Promise<Result> {
  if (!signal) return work;
  return new Promise((resolve, reject) => {
    const stop = () => reject(abortError(message));
    work.then(resolve, reject).finally(() => signal.removeEventListener('abort', stop));
    if (signal.aborted) stop();
    else signal.addEventListener('abort', stop, { once: true });
  });
}

/** A controller that aborts with the first of the signals that it follows. `close` ends that. */
export type Follower = { readonly controller: AbortController; close(): void };

export function followSignals(...signals: readonly (AbortSignal | null | undefined)[]): Follower {
  const controller = new AbortController();
  const abort = () => controller.abort();
  for (const signal of signals) {
    if (signal?.aborted) abort();
    else signal?.addEventListener('abort', abort);
  }
  return {
    controller,
    close() {
      for (const signal of signals) signal?.removeEventListener('abort', abort);
    },
  };
}

/** Like `followSignals`; it aborts when the time is over, too. */
export function followWithin(milliseconds: number, ...signals: readonly (AbortSignal | null | undefined)[]): Follower {
  const { controller, close } = followSignals(...signals);
  const timer = setTimeout(() => controller.abort(), milliseconds);
  return {
    controller,
    close() {
      clearTimeout(timer);
      close();
    },
  };
}
