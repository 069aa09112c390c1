import { sharedTime } from '@/basics/shared-time';

/** How far the clock of a sender may run ahead. */
export const CLOCK_TOLERANCE_MS = 300_000;

/**
 * The time that a message gets in its chat, by that of its sender and the moment at which it came. From a clock that runs far
 * ahead it would stand below all that is written later.
 */
export function timeInChat(sent: number, came = sharedTime()): number {
  return sent > came + CLOCK_TOLERANCE_MS ? came : sent;
}
