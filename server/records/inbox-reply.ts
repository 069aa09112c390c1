import { randomInt } from 'node:crypto';
import { within } from '@/basics/within';
import type { Server } from '../ground/server';
import { WAITING } from './inbox';
import { findDevice } from './late-envelopes';
import { isPaired } from './pairs';

export const MOST_ITEMS = 100;
/** What one reply may hold, less the frame around its items, and the least that one can be asked to hold. */
const SHORTEST_REPLY_BYTES = 2 ** 16;
const REPLY_BYTES = 8 * 2 ** 20 - 64;
/** Around the hex text of one item. */
const ITEM_FRAME = 240;

export type InboxItem = {
  sender: string;
  id: string;
  kind: 'message' | 'signal';
  nonce: string;
  ciphertext: string;
};

/** What a device asks for. */
export type InboxWish = {
  /** By the name that it gives itself. Without one it reads what no device has taken. */
  readonly installation?: string | undefined;
  readonly sender?: string;
  /** Where the network is slow: so much arrives in time. What is longer than all of it is left out, and holds up nothing. */
  readonly room?: number;
  /** For a device that can't take the oldest ones: they must not hide what has come since. */
  readonly isNewestFirst?: boolean;
};

/** What waits for a person, or for one device of theirs, as much as one reply holds: signals first, then the oldest. */
export function readInbox(
  server: Server,
  recipient: string,
  { installation, sender, room = REPLY_BYTES, isNewestFirst = false }: InboxWish = {},
): InboxItem[] {
  const reader = {
    recipient,
    device: installation === undefined ? undefined : findDevice(server, recipient, installation),
  };
  const waiting = sender === undefined ? waitingSenders(server, reader) : [sender];
  // What somebody has left who is no contact any more is only still to be deleted.
  const senders = waiting.filter(from => isPaired(server, from, recipient));
  const find = server.sql<{ sender: string; id: string; is_message: number; nonce: Buffer; ciphertext: Buffer }>(
    'SELECT sender, id, is_message, nonce, ciphertext FROM envelopes WHERE seq = ?',
  );
  const longest = within(room, SHORTEST_REPLY_BYTES, REPLY_BYTES);
  const queues = senders.map(from => [
    ...waitingFrom(server, reader, from, longest, 'signals'),
    ...waitingFrom(server, reader, from, longest, isNewestFirst ? 'newest messages' : 'oldest messages'),
  ]);
  if (longest < REPLY_BYTES) {
    // A short reply may be full before everybody had a turn: who calls is first, unless that leaves little for all others.
    const isCalling = ([first]: readonly Waiting[]) => first?.is_message === 0 && sizeOf(first) <= longest / 2;
    queues.sort((one, other) => Number(isCalling(other)) - Number(isCalling(one)));
  }
  return shareReply(queues, longest, sizeOf)
    .sort((one, other) => one.is_message - other.is_message || one.seq - other.seq)
    .map(({ seq }) => {
      const { id, is_message, nonce, ciphertext, ...row } = find.get(seq)!;
      const kind = is_message ? 'message' : 'signal';
      return { sender: row.sender, id, kind, nonce: nonce.toString('hex'), ciphertext: ciphertext.toString('hex') };
    });
}

type Waiting = {
  readonly seq: number;
  readonly is_message: number;
  readonly bytes: number;
};

const sizeOf = ({ bytes }: Waiting) => 2 * bytes + ITEM_FRAME;

/**
 * Gives every queue its turn, one item each, until the reply is full: what a device can't read yet stays here, and must not
 * hold up the others. Whose next item doesn't fit waits for another reply.
 */
export function shareReply<Item>(
  queues: readonly (readonly Item[])[],
  longest: number,
  sizeOf: (item: Item) => number,
): Item[] {
  const chosen: Item[] = [];
  let room = longest;
  let left = queues;
  for (let turn = 0; left.length > 0; turn++) {
    left = left.filter(queue => {
      const next = queue[turn];
      const size = next ? sizeOf(next) : 0;
      if (!next || size > room || chosen.length === MOST_ITEMS) return false;
      room -= size;
      chosen.push(next);
      return true;
    });
  }
  return chosen;
}

type Reader = {
  readonly recipient: string;
  readonly device: number | undefined;
};

/** Each in the order of its index: a contact may have left so much that sorting it would hold up everybody. */
const QUEUES = {
  signals: { isMessage: 0, order: '' },
  'oldest messages': { isMessage: 1, order: '' },
  'newest messages': { isMessage: 1, order: 'DESC' },
};

function waitingFrom(
  { sql, now }: Server,
  { recipient, device }: Reader,
  sender: string,
  room: number,
  queue: keyof typeof QUEUES,
): Waiting[] {
  const { isMessage, order } = QUEUES[queue];
  const columns = 'envelopes.seq, envelopes.is_message, length(ciphertext) AS bytes';
  const fits = `expires > ? AND 2 * length(ciphertext) + ${ITEM_FRAME} <= ?`;
  const ofAll = sql<Waiting>(
    `SELECT ${columns} FROM envelopes WHERE recipient = ? AND sender = ? AND state = ${WAITING}
       AND is_message = ${isMessage} AND ${fits} ORDER BY seq ${order} LIMIT ${MOST_ITEMS}`,
  ).all(recipient, sender, now(), room);
  if (device === undefined) return ofAll;
  const late = sql<Waiting>(
    `SELECT ${columns} FROM late_envelopes AS late CROSS JOIN envelopes USING (seq)
     WHERE device = ? AND late.sender = ? AND late.is_message = ${isMessage} AND ${fits}
     ORDER BY late.seq ${order} LIMIT ${MOST_ITEMS}`,
  ).all(device, sender, now(), room);
  if (late.length === 0) return ofAll;
  const sign = order === '' ? 1 : -1;
  return [...ofAll, ...late].sort((one, other) => sign * (one.seq - other.seq)).slice(0, MOST_ITEMS);
}

/** Whoever has something waiting for a reader. Another one begins each time, so that the largest item has its turn as well. */
function waitingSenders({ sql }: Server, { recipient, device }: Reader): string[] {
  const sendersIn = (rows: string, owner: unknown) => {
    const next = `SELECT MIN(sender) FROM ${rows}`;
    return sql<{ sender: string }>(
      `WITH RECURSIVE senders (sender) AS (
         ${next} UNION ALL SELECT (${next} AND sender > senders.sender) FROM senders WHERE sender IS NOT NULL
       ) SELECT sender FROM senders WHERE sender IS NOT NULL`,
    )
      .all({ owner })
      .map(({ sender }) => sender);
  };
  const ofAll = sendersIn(`envelopes WHERE recipient = @owner AND state = ${WAITING}`, recipient);
  const late = device === undefined ? [] : sendersIn('late_envelopes WHERE device = @owner', device);
  const senders = late.length === 0 ? ofAll : [...new Set([...ofAll, ...late])].sort();
  const first = randomInt(senders.length + 1);
  return [...senders.slice(first), ...senders.slice(0, first)].slice(0, MOST_ITEMS);
}
