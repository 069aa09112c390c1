import { within } from '@/basics/within';

const SHORTEST_PAUSE_MS = 10_000;
const LONGEST_PAUSE_MS = 3_600_000;

/** `received`: the bytes that were here by then. `text` is what people have read of it. */
type Failure = { readonly received: number; readonly text: string; readonly pause: number; until: number };

/** The videos that couldn't be fetched. One that stays broken must not use up people's traffic, nor bring its notice for ever. */
export class FailedVideos {
  private readonly failures = new Map<string, Failure>();

  /** Whether a video may be tried by itself now. */
  isDue(id: string): boolean {
    return (this.failures.get(id)?.until ?? 0) <= performance.now();
  }

  /**
   * Puts off the next attempt: longer and longer while nothing more of the video comes, and until the user wants it where only
   * they can help. Whether `text` is news to them.
   */
  note(id: string, text: string, received: number, isUpToUser: boolean): boolean {
    const last = this.failures.get(id);
    const isStuck = last !== undefined && received <= last.received;
    const pause = within(isStuck ? 2 * last.pause : 0, SHORTEST_PAUSE_MS, LONGEST_PAUSE_MS);
    const until = isUpToUser ? Number.POSITIVE_INFINITY : performance.now() + pause;
    this.failures.set(id, { received, text, pause, until });
    return last?.text !== text;
  }

  /** The network is back: what it may have cut off doesn't wait any longer. */
  endPauses(): void {
    for (const failure of this.failures.values()) if (Number.isFinite(failure.until)) failure.until = 0;
  }

  forget(id: string): void {
    this.failures.delete(id);
  }
}
