import { useMemo, useState } from 'react';

/** So many rows a list knows above its reader: nobody flings past them without a rest. */
const AHEAD = 500;

/** Where the list begins while its newest end is read. That stays the same for many messages. */
const startAtEnd = (length: number) => Math.max(0, Math.floor(length / AHEAD) - 2) * AHEAD;

/**
 * With each new message a list goes through all rows that it knows. So of a long chat it gets only the newest ones, and
 * twice as many once its reader has come near the oldest of them.
 */
export function useNearRows<Row>(rows: readonly Row[], isAtEnd: () => boolean) {
  const [known, setKnown] = useState({ rows, start: startAtEnd(rows.length) });
  let { start } = known;
  if (rows !== known.rows) {
    const newest = startAtEnd(rows.length);
    start = isAtEnd() ? newest : Math.min(start, newest);
    setKnown({ rows, start });
  }
  return {
    near: useMemo(() => (start ? rows.slice(start) : rows), [rows, start]),
    isOldestNear: start === 0,
    /** The reader is at this row of all, or wants to go there. */
    goUpTo(index: number) {
      if (!start || index - start >= AHEAD) return;
      setKnown({ rows, start: Math.max(0, Math.min(index - AHEAD, 2 * start - rows.length)) });
    },
  };
}
