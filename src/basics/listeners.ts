/** Callbacks in the order in which they were added, each held once. */
export type Listeners<Values extends unknown[]> = {
  /** Gives back the function that removes the listener again. */
  add(listener: (...values: Values) => void): () => void;
  /**
   * Calls those who listen now: one that is added or removed meanwhile changes only the next call. What a listener throws
   * is reported as a failure of its own, for neither the others nor the caller have part in it.
   */
  notify(...values: Values): void;
  readonly size: number;
};

export function createListeners<Values extends unknown[] = []>(): Listeners<Values> {
  const listeners = new Set<(...values: Values) => void>();
  return {
    add(listener) {
      listeners.add(listener);
      return () => {
        listeners.delete(listener);
      };
    },
    notify(...values) {
      for (const listener of [...listeners]) {
        try {
          listener(...values);
        } catch (failure) {
          void Promise.reject(failure);
        }
      }
    },
    get size() {
      return listeners.size;
    },
  };
}

/** Settles with the next call, or once `signal` fires. */
export function nextNotice(listeners: Listeners<[]>, signal?: AbortSignal): Promise<void> {
  return new Promise(resolve => {
    const stop = listeners.add(goOn);
    signal?.addEventListener('abort', goOn);
    function goOn() {
      stop();
      signal?.removeEventListener('abort', goOn);
      resolve();
    }
  });
}
