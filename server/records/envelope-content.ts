import type { Aftermath, Server } from '../ground/server';
import { tooMuchWaiting } from './inbox';

/** What one sender may have here for one person, of files and of videos each. */
const MOST_BYTES = 4 * 2 ** 30;
/** The smallest one counts as much: every start looks at all of them. */
const LEAST_BYTES = 2 ** 18;

/**
 * Refuses a file or video while too much of what its sender has sent before still waits. What waits for a person's other devices
 * alone doesn't count, but gives way, the oldest first: these learn that it is gone.
 */
export function requireContentRoom(
  server: Server,
  { table, size }: { readonly table: 'files' | 'videos'; readonly size: string },
  sender: string,
  recipient: string,
  bytes: number,
): void {
  const held = server
    .sql<{ id: string; bytes: number; isLate: 0 | 1 }>(
      `SELECT id, max(${size}, ${LEAST_BYTES}) AS bytes, EXISTS (
         SELECT 1 FROM envelopes JOIN late_envelopes USING (seq)
         WHERE recipient = ${table}.recipient AND envelopes.sender = ${table}.sender AND envelopes.id = ${table}.id) AS isLate
       FROM ${table} WHERE sender = ? AND recipient = ? AND state IN ('open', 'final') ORDER BY isLate, rowid DESC`,
    )
    .all(sender, recipient);
  let room = MOST_BYTES - bytes;
  for (const { id, bytes: taken, isLate } of held) {
    room -= taken;
    if (room >= 0) continue;
    if (!isLate) throw tooMuchWaiting();
    server.follow.finished(recipient, sender, id);
  }
}

/** Lets the rows of `table` end with the envelopes that they belong to. */
export function endsWithEnvelope<Row extends { readonly recipient: string }>(
  server: Server,
  table: string,
  find: (server: Server, sender: string, id: string) => Row | undefined,
  end: (server: Server, row: Row, state: 'delivered' | 'withdrawn') => void,
): Partial<Aftermath> {
  const endOf = (recipient: string, sender: string, id: string, state: 'delivered' | 'withdrawn') => {
    const row = find(server, sender, id);
    if (row?.recipient === recipient) end(server, row, state);
  };
  return {
    finished: (recipient, sender, id) => endOf(recipient, sender, id, 'delivered'),
    withdrawn: (recipient, sender, id) => endOf(recipient, sender, id, 'withdrawn'),
    revoked(sender, id) {
      const row = find(server, sender, id);
      if (row) end(server, row, 'withdrawn');
    },
    pairEnded(one, other) {
      const drop = server.sql(`DELETE FROM ${table} WHERE sender = ? AND recipient = ?`);
      drop.run(one, other);
      drop.run(other, one);
    },
  };
}
