import { within } from '@/basics/within';
import { files } from '@/platform/files';

const SHORTEST_PAUSE_MS = 3000;
const LONGEST_PAUSE_MS = 600_000;

type Failure = {
  /** What people have read of it. */
  readonly text: string;
  /** The bytes of the video that were here by then. */
  readonly received: number;
  /** The bytes that must be free before it is worth another attempt. */
  readonly room: number;
  readonly pause: number;
  until: number;
};

/** The videos that couldn't be fetched. One that stays broken must not use up people's traffic, nor bring its notice for ever. */
export class FailedVideos {
  private readonly failures = new Map<string, Failure>();

  /** Whether a video may be tried by itself now. */
  async isDue(id: string): Promise<boolean> {
    const { until = 0, room = 0 } = this.failures.get(id) ?? {};
    return until <= performance.now() && (room === 0 || (await files.freeSpace()) >= room);
  }

  /** Puts off the next attempt: longer and longer while nothing more of the video comes. Whether `text` is news to people. */
  note(id: string, { text, received, room }: Pick<Failure, 'text' | 'received' | 'room'>): boolean {
    const last = this.failures.get(id);
    const isStuck = last !== undefined && received <= last.received;
    const pause = within(isStuck ? 2 * last.pause : 0, SHORTEST_PAUSE_MS, LONGEST_PAUSE_MS);
    this.failures.set(id, { text, received, room, pause, until: performance.now() + pause });
    return last?.text !== text;
  }

  /** The network is back: what it may have cut off doesn't wait any longer. */
  endPauses(): void {
    for (const failure of this.failures.values()) failure.until = 0;
  }

  forget(id: string): void {
    this.failures.delete(id);
  }
}
