import { abortError } from '@/basics/abort';

/** How far the stored content of a profile has come on its way into the present layout. */
export type LocalContentProgress = {
  done: boolean;
  phase: 'prepare' | 'cleanup' | 'move' | 'plain' | 'history' | 'done';
  /** Media values that have left the key-value store, and their size as UTF-8. */
  movedRecords: number;
  movedBytes: number;
  /** Records that were rewritten in their present form. */
  convertedRecords: number;
};

/** Work in small steps: `next` does one. */
export type LocalContentWork = { next(signal: AbortSignal): Promise<LocalContentProgress> };

export function paused(): Error {
  return abortError('Перенос приостановлен.');
}

/** A check that fails once `signal` has fired or the caller's own fails; `wait` runs it after each wait. */
export function stopTest(signal: AbortSignal, check: () => void) {
  const test = () => {
    if (signal.aborted) throw paused();
    check();
  };
  return {
    test,
    async wait<Result>(work: Promise<Result>): Promise<Result> {
      const result = await work;
      test();
      return result;
    },
  };
}
