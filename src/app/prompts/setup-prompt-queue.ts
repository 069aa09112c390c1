/** Something that the phone's system asks the user to allow. */
export type SetupPrompt = {
  readonly kind: 'calls' | 'badges';
  canRun(): boolean;
  /** True when the question is shown now, false when there is nothing to ask. */
  request(): Promise<boolean>;
  /** Takes the question back. */
  cancel(): void;
};

export type QueueClock = {
  now(): number;
  later(work: () => void, ms: number): unknown;
  clear(timer: unknown): void;
};

export const ANDROID_SETUP_INITIAL_DELAY_MS = 4000;
export const ANDROID_SETUP_PROMPT_GAP_MS = 10_000;

const systemClock: QueueClock = {
  now: () => Date.now(),
  later: (work, ms) => setTimeout(work, ms),
  clear: timer => clearTimeout(timer as ReturnType<typeof setTimeout>),
};

/**
 * Asks one thing at a time: calls before badges, not before the app has been in front for a while, and with a pause after
 * each question. What has nothing to ask costs no pause.
 */
export class AndroidSetupPromptQueue {
  private readonly entries = new Set<SetupPrompt>();
  /** Those that were tried since the last change. */
  private readonly attempted = new Set<SetupPrompt>();
  private notBefore = 0;
  private timer: unknown;
  /** Being asked, or about to be. */
  private active: SetupPrompt | undefined;

  constructor(private readonly clock: QueueClock = systemClock) {}

  /** Gives back the function that takes the prompt out again, from the screen too. */
  register(entry: SetupPrompt): () => void {
    if (!this.entries.size) this.wait(ANDROID_SETUP_INITIAL_DELAY_MS);
    this.entries.add(entry);
    this.schedule();
    return () => {
      if (!this.entries.delete(entry)) return;
      this.attempted.delete(entry);
      if (this.active === entry) this.retire(true);
      if (this.entries.size) this.schedule();
      else this.stopTimer();
    };
  }

  /** Something may be there to ask now. */
  check(): void {
    this.attempted.clear();
    this.schedule();
  }

  /** The app has come to the front. */
  resume(): void {
    this.wait(ANDROID_SETUP_INITIAL_DELAY_MS);
    this.stopTimer();
    this.check();
  }

  /** The app has left the front. */
  pause(): void {
    this.stopTimer();
    if (this.active) this.retire(true);
    this.attempted.clear();
  }

  /** The user has closed the question. */
  dismissed(): void {
    if (!this.active) return;
    this.retire(false);
    this.check();
  }

  private wait(ms: number): void {
    this.notBefore = Math.max(this.notBefore, this.clock.now() + ms);
  }

  private stopTimer(): void {
    if (this.timer !== undefined) this.clock.clear(this.timer);
    this.timer = undefined;
  }

  private candidate(): SetupPrompt | undefined {
    const due = [...this.entries].filter(entry => !this.attempted.has(entry) && entry.canRun());
    return due.find(({ kind }) => kind !== 'badges') ?? due[0];
  }

  private schedule(): void {
    if (this.timer !== undefined || this.active || !this.candidate()) return;
    const wait = Math.max(0, this.notBefore - this.clock.now());
    this.timer = this.clock.later(() => {
      this.timer = undefined;
      void this.run();
    }, wait);
  }

  private async run(): Promise<void> {
    const entry = this.active ? undefined : this.candidate();
    if (!entry) return;
    this.active = entry;
    this.attempted.add(entry);
    // Whoever made room for it may take it away in the same moment.
    await Promise.resolve();
    const isWanted = this.active === entry && this.entries.has(entry) && entry.canRun();
    const isShown = isWanted && (await entry.request().catch(() => false));
    if (this.active !== entry) {
      // It was taken back before it had come.
      if (isShown) entry.cancel();
      return;
    }
    if (isShown) return;
    this.active = undefined;
    this.schedule();
  }

  private retire(cancels: boolean): void {
    const entry = this.active;
    this.active = undefined;
    this.wait(ANDROID_SETUP_PROMPT_GAP_MS);
    if (cancels) entry?.cancel();
  }
}

export const androidSetupPrompts = new AndroidSetupPromptQueue();
