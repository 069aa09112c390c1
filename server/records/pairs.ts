import { createHash } from 'node:crypto';
import { clearAway, requireCleared } from '../ground/clearing';
import { Refusal } from '../ground/refusal';
import { randomHex } from '../ground/secret';
import type { Server } from '../ground/server';

/** Two people who are contacts of each other, or were. */
export type Pair = {
  readonly epoch: string;
  /** Made by an invitation link: the clients of such a pair know no epoch. */
  readonly linked: 0 | 1;
  readonly active: 0 | 1;
  /** Only grows, also when the two part and meet again: by 1 their devices know that they have never met before. */
  readonly revision: number;
  readonly removedAt: number;
};

/** One row for either side, always equal. That of the other side outlives an account: its devices must learn of the end. */
export const pairTables = `
  CREATE TABLE IF NOT EXISTS pairs (
    owner TEXT NOT NULL,
    peer TEXT NOT NULL,
    epoch TEXT NOT NULL,
    linked INTEGER NOT NULL,
    active INTEGER NOT NULL,
    revision INTEGER NOT NULL,
    removed_at INTEGER NOT NULL,
    PRIMARY KEY (owner, peer)
  ) STRICT, WITHOUT ROWID;
  CREATE TABLE IF NOT EXISTS blocks (
    owner TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
    peer TEXT NOT NULL,
    PRIMARY KEY (owner, peer)
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX IF NOT EXISTS blocks_by_peer ON blocks (peer);`;

const PAIR = 'SELECT epoch, linked, active, revision, removed_at AS removedAt FROM pairs';

export function findPair({ sql }: Server, one: string, other: string): Pair | undefined {
  const side = `${PAIR} WHERE owner = ? AND peer = ?`;
  return sql<Pair>(`${side} UNION ALL ${side} LIMIT 1`).get(one, other, other, one);
}

export function isPaired(server: Server, one: string, other: string): boolean {
  return findPair(server, one, other)?.active === 1;
}

export function hasBlocked({ sql }: Server, owner: string, peer: string): boolean {
  return sql('SELECT 1 FROM blocks WHERE owner = ? AND peer = ?').get(owner, peer) !== undefined;
}

/** Whether `peer` is a contact of a person and hasn't blocked them. */
export function isReachable(server: Server, owner: string, peer: string): boolean {
  return isPaired(server, owner, peer) && !hasBlocked(server, peer, owner);
}

/** The contacts of a person who haven't blocked them. */
export function reachablePeers({ sql }: Server, owner: string): Set<string> {
  const rows = sql<{ peer: string }>(
    `SELECT peer FROM pairs WHERE owner = ? AND active = 1
     AND NOT EXISTS (SELECT 1 FROM blocks WHERE blocks.owner = pairs.peer AND blocks.peer = pairs.owner)`,
  ).all(owner);
  return new Set(rows.map(row => row.peer));
}

export const unconnected = () => new Refusal(409, 'Вы ещё не связаны с этим человеком. Отправьте ему код приглашения.');

/** Refuses whatever is written to somebody who isn't a contact, or with the epoch of an earlier pairing. */
export function requirePair(server: Server, sender: string, recipient: string, epoch: unknown): void {
  const pair = findPair(server, sender, recipient);
  // Whoever knows them from a card alone.
  if (!pair) throw unconnected();
  const isCurrent = pair.active === 1 && (epoch === pair.epoch || (epoch === undefined && pair.linked === 1));
  if (!isCurrent) throw new Refusal(409, 'Обновите список контактов и повторите действие.');
}

/**
 * Makes two people contacts. Those who are already stay as they are: a new epoch would purge their chat on both sides.
 * Both devices learn of the pair from their list of removals, so it is stored before any card names its epoch.
 */
export function connectPair(server: Server, one: string, other: string, isLinked = false): Pair {
  const held = findPair(server, one, other);
  if (held?.active === 1) return held;
  requireCleared(server, 'pair', ...inOrder(one, other));
  const pair: Pair = {
    epoch: isLinked ? initialEpoch(one, other) : randomHex(32),
    linked: isLinked ? 1 : 0,
    active: 1,
    revision: (held?.revision ?? 0) + 1,
    removedAt: 0,
  };
  storePair(server, one, other, pair);
  return pair;
}

/** Ends a pair for both sides, and with it everything that is under way between them. */
export function endPair(server: Server, one: string, other: string): Pair | undefined {
  const held = findPair(server, one, other);
  if (held?.active !== 1) return held;
  const pair: Pair = { ...held, active: 0, revision: held.revision + 1, removedAt: server.now() };
  storePair(server, one, other, pair);
  clearAway(server, 'pair', ...inOrder(one, other));
  server.follow.pairEnded(one, other);
  return pair;
}

function storePair(server: Server, one: string, other: string, pair: Pair): void {
  const store = server.sql('INSERT OR REPLACE INTO pairs VALUES (?, ?, ?, ?, ?, ?, ?)');
  const { epoch, linked, active, revision, removedAt } = pair;
  store.run(one, other, epoch, linked, active, revision, removedAt);
  store.run(other, one, epoch, linked, active, revision, removedAt);
  server.events.changed([one, other], 'personal');
}

/** A name for the two, whichever comes first. */
const inOrder = (one: string, other: string): [string, string] => (one < other ? [one, other] : [other, one]);

/** The epoch of two people who met without one: both sides can work it out. */
export function initialEpoch(one: string, other: string): string {
  const [smaller, larger] = inOrder(one, other);
  return createHash('sha512').update(`Rivu initial peer epoch v3\0${smaller}\0${larger}`).digest('hex').slice(0, 32);
}
