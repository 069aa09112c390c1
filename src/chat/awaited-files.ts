import { endPauses } from '@/basics/pause';

/**
 * The files that a chat shows and doesn't have yet: which are being fetched, when the others may be tried, and which nobody has any
 * more. How a file is fetched, and how many at once, is the chat's affair.
 */
export class AwaitedFiles {
  private readonly running = new Set<string>();
  /** By the steady clock. */
  private readonly pauses = new Map<string, number>();
  private readonly gone = new Set<string>();

  /** How many are being fetched. */
  get fetching(): number {
    return this.running.size;
  }

  isFetching(key: string): boolean {
    return this.running.has(key);
  }

  async fetch(key: string, attempt: () => Promise<void>): Promise<void> {
    this.running.add(key);
    try {
      await attempt();
    } finally {
      this.running.delete(key);
    }
  }

  /** When it is the turn of a file, by the steady clock; 0 for one that needn't wait. */
  turnOf(key: string): number {
    return this.pauses.get(key) ?? 0;
  }

  /** After an infinite pause only the user tries again. */
  pause(key: string, milliseconds: number): void {
    this.pauses.set(key, performance.now() + milliseconds);
  }

  endPause(key: string): void {
    this.pauses.delete(key);
  }

  /** Those that had to wait, whether or not it is their turn by now. */
  get paused(): readonly string[] {
    return [...this.pauses.keys()];
  }

  /** The network is back: nothing that it cut off waits for its next turn. */
  goOn(): void {
    endPauses(this.pauses);
  }

  lose(key: string): void {
    this.gone.add(key);
  }

  isLost(key: string): boolean {
    return this.gone.has(key);
  }
}
