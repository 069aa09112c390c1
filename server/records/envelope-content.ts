import type { Aftermath, Server } from '../ground/server';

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
