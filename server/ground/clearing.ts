import type { Database } from 'better-sqlite3';
import type { Sql } from './database';
import { FAILED, Refusal } from './refusal';
import type { AreaWork, Server } from './server';

/** For so long rows are deleted at a time. Then everybody else has a turn. */
const PORTION_MS = 10;
const PAUSE_MS = 10;

/**
 * What is gone, and may have had so many rows that deleting them at once would hold up everybody. Whoever ends it sees to it
 * that nobody can read them from then on. Each area deletes a few of its own, and tells whether there were any.
 */
export type Clearing = {
  /** What was sent between two people who have parted. */
  pair(one: string, other: string): boolean;
  /** What was sent in a group that is over. */
  group(id: string): boolean;
  /** What belonged to a deleted account. */
  person(key: string): boolean;
  /** What was written in a group, up to a place in their list, for somebody who doesn't join. */
  place(membership: string, through: string): boolean;
  /** What waits for a device that isn't waited for any more. */
  device(id: string): boolean;
};

export const clearingTables = `
  CREATE TABLE IF NOT EXISTS clearings (
    clearing INTEGER PRIMARY KEY,
    kind TEXT NOT NULL,
    id TEXT NOT NULL,
    peer TEXT NOT NULL,
    UNIQUE (kind, id, peer)
  ) STRICT;`;

export type ClearingUp = {
  /** Begins once the running transaction is over. */
  soon(): void;
  /** Deletes what belongs to a note, as far as there is time now, and tells whether that was all. */
  isDone(note: Note): boolean;
};

const NOTES = 'SELECT clearing, kind, id, peer FROM clearings';

export type Note = {
  readonly clearing: number;
  readonly kind: keyof Clearing;
  readonly id: string;
  readonly peer: string;
};

/** Notes what has to be cleared away: that goes on until all is gone, also after a restart. */
export function clearAway({ sql, clearing }: Server, kind: keyof Clearing, id: string, peer = ''): void {
  sql('INSERT OR IGNORE INTO clearings (kind, id, peer) VALUES (?, ?, ?)').run(kind, id, peer);
  clearing.soon();
}

/** Refuses for now what would begin anew while much of the old one is still there. */
export function requireCleared({ sql, clearing }: Server, kind: keyof Clearing, id: string, peer = ''): void {
  const note = sql<Note>(`${NOTES} WHERE kind = ? AND id = ? AND peer = ?`).get(kind, id, peer);
  if (note && !clearing.isDone(note)) throw new Refusal(503, FAILED);
}

/** Deletes a few `rows` (a table and its condition), and tells whether there were any. */
export function deleteSome({ sql }: Server, rows: string, ...values: string[]): boolean {
  return sql(`DELETE FROM ${rows} LIMIT 10`).run(...values).changes > 0;
}

/** The same where one row may have a hundred megabytes. */
export function deleteOne({ sql }: Server, rows: string, ...values: string[]): boolean {
  return sql(`DELETE FROM ${rows} LIMIT 1`).run(...values).changes > 0;
}

type Means = {
  readonly database: Database;
  readonly sql: Sql;
  /** In an order in which nothing refers to what is deleted before it. */
  readonly works: readonly AreaWork[];
  /** Tables whose rows go when their time has come. Nothing waits for it: every reader looks at `expires` itself. */
  readonly expiring: readonly string[];
  /** Deletes one thing that may go before its time, and tells whether there was any, and a need. */
  makeRoom(): boolean;
  now(): number;
  log(line: string): void;
};

/** Deletes what is noted and what has expired, a portion now and the others while people are answered in between. */
export function createClearingUp({ database, sql, works, expiring, makeRoom, now, log }: Means) {
  let next: NodeJS.Immediate | undefined;
  let later: NodeJS.Timeout | undefined;
  /** Notes that have failed wait until everything else is done. */
  const failed = new Set<number>();

  function isDone({ clearing, kind, id, peer }: Note, end = performance.now() + PORTION_MS): boolean {
    while (works.some(({ clear }) => clear?.[kind]?.(id, peer))) if (performance.now() > end) return false;
    sql('DELETE FROM clearings WHERE clearing = ?').run(clearing);
    return true;
  }

  const attempt = database.transaction(isDone);

  /**
   * Tells whether there is more. The latest first: what is small needn't wait for what is large. A person comes last, when nothing
   * else can still leave a trace of them.
   */
  function deletePortion(): boolean {
    const end = performance.now() + PORTION_MS;
    const latest = sql<Note>(
      `${NOTES} WHERE clearing NOT IN (SELECT value FROM json_each(?)) ORDER BY kind = 'person', clearing DESC LIMIT 1`,
    );
    const findNext = () => latest.get(JSON.stringify([...failed]));
    for (let note = findNext(); note; note = findNext()) {
      try {
        if (!attempt(note, end) || performance.now() > end) return true;
      } catch (error) {
        // A full disk may end the whole transaction.
        if (!database.inTransaction) throw error;
        log(`Clearing up a ${note.kind}: ${(error as Error).message}`);
        failed.add(note.clearing);
      }
    }
    for (const table of expiring) {
      // One may have a film, or a thousand readers.
      const drop = sql(`DELETE FROM ${table} WHERE expires <= ? LIMIT 1`);
      while (drop.run(now()).changes > 0) if (performance.now() > end) return true;
    }
    while (makeRoom()) if (performance.now() > end) return true;
    failed.clear();
    return false;
  }

  function stop(): void {
    clearImmediate(next);
    clearTimeout(later);
    next = undefined;
  }

  function work(): void {
    stop();
    // A last request may have been answered while the server ended.
    if (!database.open) return;
    // What a power cut brings back is deleted again. Waiting for the disk after each portion would take longer than all of them.
    const safety = database.pragma('synchronous', { simple: true }) as number;
    database.pragma(`synchronous = ${Math.min(safety, 1)}`);
    try {
      if (database.transaction(deletePortion)()) later = setTimeout(work, PAUSE_MS);
    } catch (error) {
      log(`Clearing up: ${(error as Error).message}`);
    } finally {
      database.pragma(`synchronous = ${safety}`);
    }
  }

  return {
    work,
    isDone: (note: Note) => isDone(note),
    soon(): void {
      next ??= setImmediate(work);
    },
    stop,
  };
}
