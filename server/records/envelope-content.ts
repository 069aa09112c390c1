import { type Clearing, deleteOne } from '../ground/clearing';
import { requireDiskShare } from '../ground/disk-room';
import { tooMuchWaiting } from '../ground/refusal';
import type { Aftermath, Server } from '../ground/server';
import { findRoom, type Held } from './sender-room';

/** What one sender may have here for one person, of files and of videos each. */
const MOST_BYTES = 4 * 2 ** 30;
/** The smallest one counts as much: every start looks at all of them. */
const LEAST_BYTES = 2 ** 18;

/**
 * Refuses a file or video while too much of what its sender has sent before still waits. What waits for people's other devices
 * alone gives way before that: these learn that it is gone.
 */
export function requireContentRoom(
  server: Server,
  { table, size }: { readonly table: 'files' | 'videos'; readonly size: string },
  sender: string,
  recipient: string,
  bytes: number,
): void {
  const { sql } = server;
  const ofAll = `${table} WHERE sender = @sender AND state IN ('open', 'final')`;
  const rows = { all: ofAll, one: `${ofAll} AND recipient = @recipient` };
  const counted = `max(${size}, ${LEAST_BYTES})`;
  const held: Held = {
    most: MOST_BYTES,
    count: extent =>
      sql<{ bytes: number }>(`SELECT total(${counted}) AS bytes FROM ${rows[extent]}`).get({ sender, recipient })!
        .bytes,
    *dropLate(extent) {
      const late = sql<{ recipient: string; id: string; bytes: number }>(
        `SELECT recipient, id, ${counted} AS bytes FROM ${rows[extent]} AND EXISTS (
           SELECT 1 FROM envelopes JOIN late_envelopes USING (seq)
           WHERE recipient = ${table}.recipient AND envelopes.sender = ${table}.sender AND envelopes.id = ${table}.id)
         ORDER BY rowid`,
      );
      for (const oldest of late.all({ sender, recipient })) {
        server.follow.finished(oldest.recipient, sender, oldest.id);
        yield oldest.bytes;
      }
    },
  };
  const counts = Math.max(bytes, LEAST_BYTES);
  requireContentShare(server, sender, counts, () => held.count('one'));
  if (!findRoom(counts, held)) throw tooMuchWaiting();
}

/**
 * Refuses content that would leave others too little of the disk, wherever it goes. Files and videos of its sender that wait for
 * people's other devices alone give way before that, and then what `drop` lets go.
 */
export function requireContentShare(
  server: Server,
  sender: string,
  bytes: number,
  inPlace: () => number,
  drop: Iterable<unknown> = [],
): void {
  requireDiskShare(server, sender, bytes, inPlace, dropLateContent(server, sender), drop);
}

/** The oldest first. */
function* dropLateContent({ sql, follow }: Server, sender: string): Iterable<void> {
  const late = sql<{ recipient: string; id: string }>(
    `SELECT recipient, id FROM (
       SELECT recipient, id FROM files WHERE sender = @sender AND state = 'open'
       UNION ALL SELECT recipient, id FROM videos WHERE sender = @sender AND state IN ('open', 'final')
     ) CROSS JOIN envelopes USING (recipient, id)
     WHERE sender = @sender AND EXISTS (SELECT 1 FROM late_envelopes WHERE late_envelopes.seq = envelopes.seq) ORDER BY seq`,
  );
  for (const { recipient, id } of late.all({ sender })) yield follow.finished(recipient, sender, id);
}

/** Lets what belongs to an envelope end with it. */
export function endsWithEnvelope<Row extends { readonly recipient: string }>(
  server: Server,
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
  };
}

/** Clears away the rows of `table`, each of which somebody has sent to somebody. */
export function clearsContent(server: Server, table: 'files' | 'videos'): Partial<Clearing> {
  const drop = (which: string, ...people: string[]) => deleteOne(server, `${table} WHERE ${which}`, ...people);
  return {
    pair: (one, other) =>
      drop('sender = ? AND recipient = ?', one, other) || drop('sender = ? AND recipient = ?', other, one),
    person: key => drop('sender = ?', key) || drop('recipient = ?', key),
  };
}
