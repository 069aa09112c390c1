import { isAbortError } from '@/basics/abort';
import { stillScreen } from '@/basics/still-screen';
import { failureText } from '@/core/i18n/failure-text';
import type { LocalContentMigrationState } from '@/screens/shell/content-migration';
import { type LocalContentProgress, type LocalContentWork, paused } from './progress';

export type MigrationState = Omit<LocalContentProgress, 'done'> & LocalContentMigrationState & { done?: boolean };

type MigrationOptions = {
  /** Whether a step may run now. */
  allowed(): boolean;
  /** One pass over all that is stored. */
  create(signal: AbortSignal, check: () => void): Promise<LocalContentWork> | LocalContentWork;
  changed(state: MigrationState): void;
  /** Milliseconds between two steps, in which the page is free. */
  delay?: number;
};

export type LocalContentMigration = ReturnType<typeof createLocalContentMigration>;

/**
 * Runs the steps of a migration while nothing else wants the device. A pause between two steps keeps the pass, one within a
 * step ends it: the next one begins anew, and finds what is done already.
 */
export function createLocalContentMigration(owner: string, { allowed, create, changed, delay = 24 }: MigrationOptions) {
  let state: MigrationState = {
    owner,
    state: 'waiting',
    phase: 'prepare',
    movedRecords: 0,
    convertedRecords: 0,
    movedBytes: 0,
  };
  let isClosed = false;
  let isRunning = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let pass: LocalContentWork | undefined;
  let control: AbortController | undefined;

  const publish = (next: Partial<MigrationState>) => {
    if (isClosed) return;
    state = { ...state, ...next };
    changed(state);
  };
  const isOver = () => state.state === 'done' || state.state === 'error';
  const pause = () => {
    if (!isOver() && state.state !== 'paused') publish({ state: 'paused' });
  };

  function schedule(): void {
    if (isClosed || isRunning || timer !== undefined || isOver()) return;
    if (!allowed()) {
      pause();
      return;
    }
    timer = setTimeout(() => {
      timer = undefined;
      void step();
    }, delay);
  }

  async function step(): Promise<void> {
    if (isRunning || isClosed || !allowed()) return;
    isRunning = true;
    control = new AbortController();
    const { signal } = control;
    const check = () => {
      if (isClosed || signal.aborted || !allowed()) throw paused();
    };
    try {
      await stillScreen();
      check();
      publish({ state: 'running', error: undefined });
      if (!pass) {
        const created = await create(signal, check);
        check();
        pass = created;
      }
      const progress = await pass.next(signal);
      check();
      publish({ ...progress, state: progress.done ? 'done' : 'running' });
    } catch (error) {
      if (signal.aborted || !allowed() || isAbortError(error)) {
        pass = undefined;
        // After a retry it waits already.
        if (state.state === 'running') publish({ state: 'paused' });
      } else publish({ state: 'error', error: failureText(error) });
    }
    isRunning = false;
    control = undefined;
    schedule();
  }

  function stop(): void {
    clearTimeout(timer);
    timer = undefined;
    control?.abort();
  }

  return {
    snapshot: () => state,
    /** Something has changed that `allowed` goes by. */
    update() {
      if (allowed()) return schedule();
      stop();
      pause();
    },
    /** Begins a new pass, also after an error. */
    retry() {
      pass = undefined;
      control?.abort();
      publish({ state: 'waiting', phase: 'prepare', error: undefined });
      schedule();
    },
    close() {
      isClosed = true;
      stop();
      pass = undefined;
    },
  };
}
