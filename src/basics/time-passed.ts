/**
 * Milliseconds since a moment. A clock that was turned back far counts as time gone by: nobody should wait until it has
 * caught up.
 */
export function timePassed(since: number, now: number = Date.now()): number {
  return Math.abs(now - since);
}
