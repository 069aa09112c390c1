/** Gives every caller the run that is under way for `key`, and starts a new one only when there is none. */
export type SingleFlight<Result> = (key: string, start: () => Promise<Result>) => Promise<Result>;

export function createSingleFlight<Result>(): SingleFlight<Result> {
  const running = new Map<string, Promise<Result>>();
  return (key, start) => {
    const held = running.get(key);
    if (held !== undefined) return held;
    // Started inside a promise, so that a start that throws at once fails like one that fails later.
    const run = new Promise<Result>(resolve => resolve(start())).finally(() => {
      if (running.get(key) === run) running.delete(key);
    });
    running.set(key, run);
    return run;
  };
}
