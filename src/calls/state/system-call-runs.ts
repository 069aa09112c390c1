/** All that is being done for the phone's call service. */
export type Runs = {
  /** Notes work that somebody may have to wait for. Its failure is dropped: the next look begins from the calls again. */
  note(work: Promise<unknown>): void;
  /** Gives a function that starts `step`. What is asked for while it runs leads to one more run after it. */
  repeating(step: () => Promise<void>): () => void;
  /** Resolves when nothing is left to do. */
  settled(): Promise<void>;
};

export function createRuns(signal: AbortSignal): Runs {
  const running = new Set<Promise<void>>();
  const note = (work: Promise<unknown>) => {
    const done: Promise<void> = work.then(
      () => void running.delete(done),
      () => void running.delete(done),
    );
    running.add(done);
  };
  return {
    note,
    repeating(step) {
      let isRunning = false;
      let isWanted = false;
      const repeat = async () => {
        isRunning = true;
        while (isWanted && !signal.aborted) {
          isWanted = false;
          await step().catch(() => {});
        }
        isRunning = false;
      };
      return () => {
        isWanted = true;
        if (!isRunning) note(repeat());
      };
    },
    async settled() {
      while (running.size > 0 && !signal.aborted) await Promise.all(running);
    },
  };
}
