/** Runs tasks of one key one after the other; tasks of different keys don't wait for each other. */
export type SerialQueue = {
  /** Starts `task` when every earlier task of `key` has settled. A failed task doesn't stop those behind it. */
  run<Result>(key: string, task: () => Result | Promise<Result>): Promise<Result>;
  /** Resolves when all tasks that `key` holds now have settled. */
  idle(key: string): Promise<void>;
};

export function createSerialQueue(): SerialQueue {
  const tails = new Map<string, Promise<unknown>>();
  return {
    run<Result>(key: string, task: () => Result | Promise<Result>) {
      const result = (tails.get(key) ?? Promise.resolve()).then(task);
      const tail = result.then(forget, forget);
      tails.set(key, tail);
      function forget() {
        if (tails.get(key) === tail) tails.delete(key);
      }
      return result;
    },
    async idle(key) {
      await tails.get(key);
    },
  };
}
