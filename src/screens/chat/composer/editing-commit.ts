const LONGEST_WAIT_MS = 2000;

/**
 * Waits for the text that a field has once the keyboard has committed the word it is still composing. Only one wait runs at
 * a time.
 */
export function createEditingCommit() {
  let pending: { result: Promise<string | undefined>; settle: (text?: string) => void } | undefined;
  return {
    /** `start` makes the field report its text; without a report the wait fails. */
    wait(start: () => void, makeError: () => Error): Promise<string | undefined> {
      if (pending) return pending.result;
      let settle = (_text?: string) => {};
      const result = new Promise<string | undefined>((resolve, reject) => {
        const timer = setTimeout(() => {
          pending = undefined;
          reject(makeError());
        }, LONGEST_WAIT_MS);
        settle = text => {
          clearTimeout(timer);
          pending = undefined;
          resolve(text);
        };
      });
      pending = { result, settle };
      try {
        start();
      } catch (failure) {
        settle();
        throw failure;
      }
      return result;
    },
    /** Tells whether somebody waited for it. */
    finish(text?: string): boolean {
      const isAwaited = !!pending;
      pending?.settle(text);
      return isAwaited;
    },
  };
}
