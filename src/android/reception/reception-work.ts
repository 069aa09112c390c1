import { androidRuntime } from '@/native/android-runtime';

/** The phases of one reception, in the order in which they run. */
export const RECEPTION_PHASES = ['transport', 'notification', 'message', 'message-notification'] as const;
export type ReceptionPhase = (typeof RECEPTION_PHASES)[number];

/** What woke the process. After `deadline` (a time) the work is worthless, and so it is once `isCurrent` says no. */
export type ReceptionContext =
  | { kind: 'call'; deadline: number; isCurrent?: () => boolean }
  | { kind: 'message'; deadline: number; isCurrent: () => boolean };

/** Work that settles with "retry", or fails, asks to be run again. It can be running twice at a time. */
export type ReceptionWork = (context?: ReceptionContext) => unknown;

export type ReceptionResult = { status: 'completed' | 'cancelled' | 'timeout'; retry: boolean };

export type ReceptionScope = {
  /** Never fails, and waits for no work that hangs. */
  readonly done: Promise<ReceptionResult>;
  cancel(): void;
};

type Entry = { run: ReceptionWork; phase: ReceptionPhase; removed: Promise<false>; isRemoved: boolean };

/** Who receives registers its work here. A scope runs it phase by phase, one work at a time, within a time limit. */
export class ReceptionWorkRegistry {
  private readonly work: Entry[] = [];
  private readonly cancellations = new Set<() => void>();
  private pending: Promise<void> | undefined;

  constructor(private readonly timeoutMs = 8000) {}

  /** Gives back the function that takes the work out again: a scope that runs it then goes on at once. */
  register(run: ReceptionWork, phase: ReceptionPhase = 'transport'): () => void {
    let tellRemoved = () => {};
    const removed = new Promise<false>(resolve => {
      tellRemoved = () => resolve(false);
    });
    const entry: Entry = { run, phase, removed, isRemoved: false };
    this.work.push(entry);
    return () => {
      if (entry.isRemoved) return;
      entry.isRemoved = true;
      this.work.splice(this.work.indexOf(entry), 1);
      tellRemoved();
    };
  }

  /** The limit holds for all phases together. Nothing starts within this call. */
  runPhasesScope(
    phases: readonly ReceptionPhase[],
    timeoutMs = this.timeoutMs,
    context?: ReceptionContext,
  ): ReceptionScope {
    const snapshot = [...this.work];
    let stopped: ReceptionResult | undefined;
    let tellStopped = (_result: ReceptionResult) => {};
    const whenStopped = new Promise<ReceptionResult>(resolve => {
      tellStopped = resolve;
    });
    const stop = (result: ReceptionResult) => {
      if (stopped) return;
      stopped = result;
      clearTimeout(timer);
      this.cancellations.delete(cancel);
      tellStopped(result);
    };
    const timer = setTimeout(() => stop({ status: 'timeout', retry: false }), timeoutMs);
    const cancel = () => stop({ status: 'cancelled', retry: false });
    this.cancellations.add(cancel);

    const asksAgain = async ({ run, removed }: Entry) => {
      const outcome = Promise.resolve(run(context)).then(
        result => result === 'retry',
        () => true,
      );
      return Promise.race([outcome, removed, whenStopped.then(() => false)]);
    };
    const runAll = async () => {
      let retry = false;
      for (const phase of phases) {
        for (const entry of snapshot) {
          if (entry.phase !== phase) continue;
          await Promise.resolve();
          if (stopped) return;
          if (entry.isRemoved) continue;
          const wanted = await asksAgain(entry).catch(() => true);
          if (wanted && !entry.isRemoved) retry = true;
        }
      }
      // With nothing to do the scope still ends on a later turn: whoever cancels it right away is heard.
      await Promise.resolve();
      stop({ status: 'completed', retry });
    };
    void runAll();
    return { done: whenStopped, cancel };
  }

  /** Whether the phases ran to their end and some work asked to be run again. */
  async runPhases(phases: readonly ReceptionPhase[], timeoutMs?: number, context?: ReceptionContext): Promise<boolean> {
    const { status, retry } = await this.runPhasesScope(phases, timeoutMs, context).done;
    return status === 'completed' && retry;
  }

  /** All phases. Whoever calls while they run gets the same run. */
  run(): Promise<void> {
    this.pending ??= this.runPhasesScope(RECEPTION_PHASES).done.then(() => {
      this.pending = undefined;
    });
    return this.pending;
  }

  cancel(): void {
    for (const cancel of [...this.cancellations]) cancel();
  }
}

/** The one of this process. Only the tasks of this folder open scopes on it. */
export const receptionWork = new ReceptionWorkRegistry();

export function registerNativeReceptionWork(run: ReceptionWork, phase?: ReceptionPhase): () => void {
  return receptionWork.register(run, phase);
}

/** Whether the phone's own service hears of calls now. A runtime that can't tell means yes. */
export async function nativeSignalReceptionAllowed(): Promise<boolean> {
  return (await androidRuntime().signalReceptionAllowed?.()) ?? true;
}
