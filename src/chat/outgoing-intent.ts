import { sharedTime } from '@/basics/shared-time';
import type { DraftCheckpoint } from '@/model/messages/unsent/drafts';

/** The place of a message that is still being written to the history. */
export type OutgoingIntent = {
  readonly id: string;
  readonly time: number;
  /** Gives the place up. */
  cancel(): void;
  /** What is to be sent can't be prepared now: others may pass. */
  deferPreparationFailure(): void;
};

/** What a composer adds, so that its text shows at once and is safe before the history has it. */
export type ComposerSubmission = {
  readonly draft: DraftCheckpoint;
  /** Drops the draft between the two: `keep` records the text as a pending one, `discard` takes that back. */
  preserve?(keep: () => Promise<void>, discard: () => Promise<void>): Promise<void>;
  /** The text is shown as a message. */
  accepted(id: string): void;
};

/** How far the time of a message may run ahead of the clock, so that it comes after what was there before. */
const LEAD_MS = 300_000;

/** The time of a new message: now, but later than the last own one and the newest in the chat, whose clock may have been fast. */
export function timeAfter(last: number, newest = 0): number {
  const now = sharedTime();
  const before = [last, newest].filter(time => time < now + LEAD_MS);
  return Math.max(now, ...before.map(time => time + 1));
}
