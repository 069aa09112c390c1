/** For one recipient, or for all of them together. */
type Extent = 'one' | 'all';

/** What one sender has on the server. */
export type Held = {
  /** Bytes that they may have for one recipient. */
  readonly most: number;
  count(extent: Extent): number;
  /** Drops what waits for people's other devices alone, the oldest first, and tells how many bytes went each time. */
  dropLate(extent: Extent): Iterable<number>;
};

/**
 * Whether there is room for `bytes` more, after what can has given way. A sender may have four times as much for everybody
 * together as for one recipient. When that is used up, each still gets a 32nd of it: whoever fetches nothing keeps the sender
 * from nobody else.
 */
export function findRoom(bytes: number, { most, count, dropLate }: Held): boolean {
  const isFound = (limit: number, extent: Extent) => {
    // An earlier server counted less, and may have left far more than that: what comes takes the place of as much.
    let missing = Math.min(bytes, count(extent) + bytes - limit);
    if (missing <= 0) return true;
    for (const dropped of dropLate(extent)) {
      missing -= dropped;
      if (missing <= 0) return true;
    }
    return false;
  };
  return isFound(most, 'one') && (count('one') + bytes <= most / 32 || isFound(4 * most, 'all'));
}
