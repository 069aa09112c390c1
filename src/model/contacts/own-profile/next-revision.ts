import { isProfileRevision } from '../published-profile';

/**
 * The time of a change, and later than the change before it. A `previous` time far ahead of the clock was stored while the
 * clock was wrong: others refuse times from the future, so it no longer counts.
 */
export function nextRevision(previous: unknown, now: number): number {
  const next = Number(previous) + 1;
  return isProfileRevision(next, now) ? Math.max(now, next) : now;
}
