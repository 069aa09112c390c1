import { invalid, readFlag, readId, readKey } from '../ground/fields';
import { INVALID_REQUEST, Refusal } from '../ground/refusal';
import { type Area, forPeople, type Server } from '../ground/server';
import { leaveRoomsOf } from '../records/groups';
import { RETENTION_MS } from '../records/inbox';
import { endPair, initialEpoch, type Pair, pairTables } from '../records/pairs';

const MOST_BLOCKED = 1000;

/** A pair as a device keeps it: devices that were restored rebuild their contacts from the list of these. */
type Removal = {
  peer: string;
  epoch: string;
  active: boolean;
  revision: number;
  removedAt: number;
};

function removalOf(peer: string, { epoch, active, revision, removedAt }: Omit<Pair, 'linked'>): Removal {
  return { peer, epoch, active: active === 1, revision, removedAt };
}

/** Which contacts a person has or had, and whom they have blocked. */
export const contacts: Area = {
  tables: `${pairTables}
    CREATE TABLE IF NOT EXISTS removal_requests (
      owner TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
      id TEXT NOT NULL,
      removal TEXT NOT NULL,
      expires INTEGER NOT NULL,
      PRIMARY KEY (owner, id)
    ) STRICT;
    CREATE INDEX IF NOT EXISTS removal_requests_by_expiry ON removal_requests (expires);`,
  expiring: ['removal_requests'],
  open(server) {
    const { sql } = server;

    const blockedBy = (owner: string): string[] =>
      sql<{ peer: string }>('SELECT peer FROM blocks WHERE owner = ? ORDER BY peer')
        .all(owner)
        .map(({ peer }) => peer);

    const answeredRemoval = (owner: string, id: string): Removal | undefined => {
      const held = sql<{ removal: string }>('SELECT removal FROM removal_requests WHERE owner = ? AND id = ?');
      const answered = held.get(owner, id);
      return answered && JSON.parse(answered.removal);
    };

    return {
      routes: {
        'GET /api/contacts/removals': forPeople(({ query }, caller) => {
          const items = listRemovals(server, caller.key);
          if (query.get('include') !== 'blocks') return { items };
          return { version: 1, items, peers: blockedBy(caller.key) };
        }),

        'POST /api/contacts/remove': forPeople(({ body }, caller) => {
          const peer = readKey(body.peer);
          const id = readId(body.id);
          const answered = answeredRemoval(caller.key, id);
          if (answered) {
            if (answered.peer !== peer) throw new Refusal(409, INVALID_REQUEST);
            return answered;
          }
          const pair = endPair(server, caller.key, peer);
          if (!pair) {
            // A contact that came from a card was never paired here: its owner must still get rid of it. That isn't noted: when
            // the answer is lost, and the two meet before the request comes again, it has something to end.
            const epoch = initialEpoch(caller.key, peer);
            return removalOf(peer, { epoch, active: 0, revision: 0, removedAt: server.now() });
          }
          const removal = removalOf(peer, pair);
          sql('INSERT INTO removal_requests VALUES (?, ?, ?, ?)').run(
            caller.key,
            id,
            JSON.stringify(removal),
            server.now() + RETENTION_MS,
          );
          return removal;
        }),

        'GET /api/blocks': forPeople((_request, caller) => ({ peers: blockedBy(caller.key) })),

        'POST /api/blocks': forPeople(({ body }, caller) => {
          const peer = readKey(body.peer);
          if (!readFlag(body.blocked)) {
            sql('DELETE FROM blocks WHERE owner = ? AND peer = ?').run(caller.key, peer);
          } else {
            if (peer === caller.key) throw invalid();
            sql('INSERT OR IGNORE INTO blocks VALUES (?, ?)').run(caller.key, peer);
            leaveRoomsOf(server, caller.key, peer);
          }
          const peers = blockedBy(caller.key);
          if (peers.length > MOST_BLOCKED) throw new Refusal(409, 'Слишком много заблокированных контактов.');
          server.events.changed([caller.key], 'personal');
          return { peers };
        }),
      },
    };
  },
};

/** An active pair without an epoch on the devices is left out: they would take it for a new one and purge the chat. */
function listRemovals({ sql }: Server, owner: string): Removal[] {
  return sql<Pair & { peer: string }>(
    `SELECT peer, epoch, active, revision, removed_at AS removedAt FROM pairs
     WHERE owner = ? AND NOT (linked = 1 AND active = 1) ORDER BY peer`,
  )
    .all(owner)
    .map(pair => removalOf(pair.peer, pair));
}
