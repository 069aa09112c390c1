/*
 * Builds handlers that remove rows tied to an envelope, either when that envelope ends or when a
 * pair or a person is cleared away. The caller supplies how a row is found and ended; this code
 * decides which row qualifies and with which state.
 */
import { type Clearing, deleteOne } from '../ground/clearing';
import type { Aftermath, Server } from '../ground/server';

/** Lets what belongs to an envelope end with it. */
export function endsWithEnvelope<Row extends { readonly recipient: string }>(
  server: Server,
  find: (server: Server, sender: string, id: string) => Row | undefined,
  end: (server: Server, row: Row, state: 'delivered' | 'withdrawn') => void,
): Partial<Aftermath> {
  const endOf = (recipient: string, sender: string, id: string, state: 'delivered' | 'withdrawn') => {
    const row = find(server, sender, id);
    // The lookup goes by sender and id alone, so a row meant for another recipient is left as it
    // is.
    if (row?.recipient === recipient) end(server, row, state);
  };
  return {
    finished: (recipient, sender, id) => endOf(recipient, sender, id, 'delivered'),
    withdrawn: (recipient, sender, id) => endOf(recipient, sender, id, 'withdrawn'),
    revoked(sender, id) {
      const row = find(server, sender, id);
      // A revocation names no recipient, so there is none to compare.
      if (row) end(server, row, 'withdrawn');
    },
  };
}

/** Clears away the rows of `table`, each of which somebody has sent to somebody. */
export function clearsContent(server: Server, table: 'files' | 'videos'): Partial<Clearing> {
  const drop = (which: string, ...people: string[]) => deleteOne(server, `${table} WHERE ${which}`, ...people);
  return {
    // The second direction is tried only when the first drop reports nothing.
    pair: (one, other) =>
      drop('sender = ? AND recipient = ?', one, other) || drop('sender = ? AND recipient = ?', other, one),
    person: key => drop('sender = ?', key) || drop('recipient = ?', key),
  };
}
