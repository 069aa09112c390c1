/*
 * Runs one check at a time and tells subscribers of every change of state. Becoming visible starts
 * a check or repeats a recent answer; becoming hidden aborts it and returns to `idle`. The answer
 * itself is kept apart in `last`, so hiding doesn't lose it.
 */
import { createListeners } from '@/basics/listeners';
import { type NativeRelease, nativeReleaseIsNewer } from './release-feed';

export type NativeReleaseCheckState =
  | { readonly phase: 'idle' | 'checking' | 'current' | 'error' }
  | { readonly phase: 'available'; readonly release: NativeRelease };

const MINUTE = 60_000;

/** Looks for a newer release while somebody sees the answer, which then holds for some time. */
export class NativeReleaseUpdateController {
  private state: NativeReleaseCheckState = { phase: 'idle' };
  private readonly listeners = createListeners();
  private isVisible = false;
  private running: AbortController | undefined;
  private last: { state: NativeReleaseCheckState; time: number } | undefined;

  constructor(
    private readonly installed: NativeRelease,
    private readonly load: (signal: AbortSignal) => Promise<NativeRelease>,
    private readonly now: () => number = Date.now,
  ) {}

  readonly subscribe = this.listeners.add;
  readonly snapshot = (): NativeReleaseCheckState => this.state;

  setVisible(isVisible: boolean): void {
    // Repeated reports of the same visibility must not restart or abort anything.
    if (isVisible === this.isVisible) return;
    this.isVisible = isVisible;
    if (isVisible) return void this.check();
    this.running?.abort();
    this.running = undefined;
    this.publish({ phase: 'idle' });
  }

  /** Never fails. With `isForced` it asks anew, whatever was answered before. */
  async check(isForced = false): Promise<void> {
    // Even a forced check is dropped while another runs.
    if (!this.isVisible || this.running) return;
    // A failure holds for one minute, any other answer for ten. -1 stands for no answer yet.
    const age = this.last ? this.now() - this.last.time : -1;
    // A clock that was set back says nothing about the age.
    if (!isForced && this.last && age >= 0 && age < (this.last.state.phase === 'error' ? MINUTE : 10 * MINUTE)) {
      return this.publish(this.last.state);
    }
    const own = new AbortController();
    this.running = own;
    this.publish({ phase: 'checking' });
    // A rejected load becomes the state `error`, which is why callers needn't catch.
    const state = await this.load(own.signal).then(
      (release): NativeReleaseCheckState =>
        nativeReleaseIsNewer(this.installed, release) ? { phase: 'available', release } : { phase: 'current' },
      (): NativeReleaseCheckState => ({ phase: 'error' }),
    );
    // Hidden meanwhile, or replaced by a newer check: this answer is neither kept nor shown.
    if (this.running !== own) return;
    this.running = undefined;
    this.last = { state, time: this.now() };
    this.publish(state);
  }

  private publish(state: NativeReleaseCheckState): void {
    // Set before notifying, so that listeners who read `snapshot` get the new state.
    this.state = state;
    this.listeners.notify();
  }
}
