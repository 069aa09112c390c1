import { setIdleTimeout } from '@/basics/idle-timeout';

type Waiting = {
  readonly at: number;
  readonly queuedAt: number;
  readonly run: () => Promise<void>;
  readonly priority: () => number;
};

const AT_ONCE = 2;
/** Whoever waited so long goes before the chat on screen. */
const LONG_WAIT_MS = 30_000;
const NEVER = Number.POSITIVE_INFINITY;

/** The chats that have a file to fetch. At most two of them fetch at once. */
export class GroupMediaReceiveQueue {
  private readonly waiting = new Map<object, Waiting>();
  private running = 0;
  private wakeAt = NEVER;
  private timer?: ReturnType<typeof setTimeout>;

  constructor(readonly active: () => boolean) {}

  /** `at` by the steady clock; an infinite one takes the owner out. A later call keeps the place. */
  set(owner: object, at: number, run: () => Promise<void>, priority: () => number = () => 0): void {
    if (!this.active() || !Number.isFinite(at)) {
      this.remove(owner);
      return;
    }
    this.waiting.set(owner, { at, queuedAt: this.waiting.get(owner)?.queuedAt ?? performance.now(), run, priority });
    this.schedule();
  }

  remove(owner: object): void {
    if (this.waiting.delete(owner)) this.schedule();
  }

  clear(): void {
    this.waiting.clear();
    this.wake(NEVER);
  }

  private schedule(): void {
    if (!this.active()) this.clear();
    else this.wake(this.running < AT_ONCE ? Math.min(NEVER, ...[...this.waiting.values()].map(({ at }) => at)) : NEVER);
  }

  private wake(at: number): void {
    if (at === this.wakeAt) return;
    clearTimeout(this.timer);
    this.wakeAt = at;
    if (at !== NEVER) this.timer = setIdleTimeout(() => this.startDue(), Math.max(0, at - performance.now()));
  }

  private startDue(): void {
    this.wakeAt = NEVER;
    const now = performance.now();
    const standing = ({ at, queuedAt, priority }: Waiting) => {
      if (now - Math.max(at, queuedAt) >= LONG_WAIT_MS) return 2;
      return priority() > 0 ? 1 : 0;
    };
    const due = [...this.waiting]
      .filter(([, { at }]) => at <= now)
      .map(([owner, entry]) => ({ owner, entry, standing: standing(entry) }))
      .sort((one, other) => other.standing - one.standing || one.entry.queuedAt - other.entry.queuedAt);
    if (this.active()) {
      for (const { owner, entry } of due.slice(0, AT_ONCE - this.running)) {
        this.waiting.delete(owner);
        this.running++;
        const end = () => {
          this.running--;
          this.schedule();
        };
        Promise.resolve().then(entry.run).then(end, end);
      }
    }
    this.schedule();
  }
}
