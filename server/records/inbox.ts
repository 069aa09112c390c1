import { randomInt } from 'node:crypto';
import { within } from '@/basics/within';
import { requireDiskRoom } from '../ground/disk-room';
import type { BoxBytes } from '../ground/fields';
import { Refusal } from '../ground/refusal';
import { digest } from '../ground/secret';
import type { Server } from '../ground/server';
import { isPaired } from './pairs';

const DAY_MS = 86_400_000;
export const RETENTION_MS = 30 * DAY_MS;
const SIGNAL_MS = 120_000;

/** Ciphertext that one sender may have waiting, all recipients and secure rooms together. */
const MOST_WAITING_BYTES = 2 ** 30;
/** Signals of one sender that may wait for one person: a call takes a few dozen. */
const MOST_WAITING_SIGNALS = 500;
export const MOST_ITEMS = 100;
/** What one reply may hold, less the frame around its items, and the least that one can be asked to hold. */
const SHORTEST_REPLY_BYTES = 2 ** 16;
const REPLY_BYTES = 8 * 2 ** 20 - 64;
/** Around the hex text of one item. */
const ITEM_FRAME = 240;
/** Hex characters of the longest ciphertext that a device opens, which is that of a recording. It fits into a reply. */
export const LONGEST_CIPHERTEXT = 7_500_032;

const WAITING = 0;
const TAKEN = 1;
const WITHDRAWN = 2;

/*
 * An envelope that was taken or withdrawn leaves its row without the content: a late repeat must neither be delivered
 * again nor fail. The triggers keep the sum of what each sender has waiting, so that no post has to count it.
 */
export const inboxTables = `
  CREATE TABLE IF NOT EXISTS envelopes (
    seq INTEGER PRIMARY KEY,
    recipient TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
    sender TEXT NOT NULL,
    id TEXT NOT NULL,
    state INTEGER NOT NULL,
    is_message INTEGER NOT NULL,
    expires INTEGER NOT NULL,
    digest TEXT NOT NULL,
    nonce BLOB,
    ciphertext BLOB,
    UNIQUE (recipient, sender, id)
  ) STRICT;
  DROP INDEX IF EXISTS waiting_envelopes;
  CREATE INDEX IF NOT EXISTS waiting_by_sender ON envelopes (recipient, sender, is_message, seq)
    WHERE state = ${WAITING};
  CREATE INDEX IF NOT EXISTS envelopes_by_expiry ON envelopes (expires);
  CREATE TABLE IF NOT EXISTS waiting_bytes (sender TEXT PRIMARY KEY, bytes INTEGER NOT NULL) STRICT, WITHOUT ROWID;
  CREATE TRIGGER IF NOT EXISTS count_posted AFTER INSERT ON envelopes WHEN NEW.state = ${WAITING} BEGIN
    INSERT INTO waiting_bytes VALUES (NEW.sender, length(NEW.ciphertext))
      ON CONFLICT DO UPDATE SET bytes = bytes + excluded.bytes;
  END;
  CREATE TRIGGER IF NOT EXISTS count_settled AFTER UPDATE OF state ON envelopes
    WHEN OLD.state = ${WAITING} AND NEW.state <> ${WAITING} BEGIN
    UPDATE waiting_bytes SET bytes = bytes - length(OLD.ciphertext) WHERE sender = OLD.sender;
  END;
  CREATE TRIGGER IF NOT EXISTS count_dropped AFTER DELETE ON envelopes WHEN OLD.state = ${WAITING} BEGIN
    UPDATE waiting_bytes SET bytes = bytes - length(OLD.ciphertext) WHERE sender = OLD.sender;
  END;`;

export type Post = {
  readonly recipient: string;
  readonly sender: string;
  readonly id: string;
  readonly kind: 'message' | 'signal';
  readonly box: BoxBytes;
  /** A signal that tells of a missed call waits as long as a message. */
  readonly isCallLog?: boolean;
};

/** Puts an envelope into the recipient's inbox, once: the same again is fine, other content under its id is refused. */
export function postEnvelope(server: Server, { recipient, sender, id, kind, box, isCallLog }: Post): void {
  const { sql } = server;
  const content = digest(kind, box.nonce, box.ciphertext);
  const held = sql<{ state: number; digest: string }>(
    'SELECT state, digest FROM envelopes WHERE recipient = ? AND sender = ? AND id = ?',
  ).get(recipient, sender, id);
  if (held?.state === WITHDRAWN) throw new Refusal(410, 'Сообщение отозвано.');
  if (held && held.digest !== content) throw idTaken();
  if (held) return;

  requireWaitingRoom(server, sender, box.ciphertext.length);
  if (kind === 'signal' && waitingSignals(server, recipient, sender) >= MOST_WAITING_SIGNALS) throw tooMuchWaiting();
  const isBrief = kind === 'signal' && !isCallLog;
  sql(
    `INSERT INTO envelopes (recipient, sender, id, state, is_message, expires, digest, nonce, ciphertext)
     VALUES (?, ?, ?, ${WAITING}, ?, ?, ?, ?, ?)`,
  ).run(
    recipient,
    sender,
    id,
    kind === 'message' ? 1 : 0,
    server.now() + (isBrief ? SIGNAL_MS : RETENTION_MS),
    content,
    box.nonce,
    box.ciphertext,
  );
  server.events.changed([recipient], 'personal');
}

/** Refuses what the server has no more room for until others have received what the sender sent before. */
export function requireWaitingRoom(server: Server, sender: string, bytes: number): void {
  requireDiskRoom(server, bytes);
  const waiting = server.sql<{ bytes: number }>('SELECT bytes FROM waiting_bytes WHERE sender = ?').get(sender);
  if ((waiting?.bytes ?? 0) + bytes > MOST_WAITING_BYTES) throw tooMuchWaiting();
}

/** Clients tell it by `isTaken` from the other conflicts: what they have sent is here in another form. */
export const idTaken = () =>
  new Refusal(409, 'Под этим номером уже отправлено другое сообщение.', { details: { isTaken: true } });
export const tooMuchWaiting = () =>
  new Refusal(429, 'Слишком много сообщений и файлов ждут доставки. Попробуйте позже.');

export type InboxItem = {
  sender: string;
  id: string;
  kind: 'message' | 'signal';
  nonce: string;
  ciphertext: string;
};

function waitingSignals({ sql, now }: Server, recipient: string, sender: string): number {
  return sql<{ count: number }>(
    `SELECT COUNT(*) AS count FROM envelopes
     WHERE recipient = ? AND sender = ? AND is_message = 0 AND state = ${WAITING} AND expires > ?`,
  ).get(recipient, sender, now())!.count;
}

/** What a device asks for. */
export type InboxWish = {
  readonly sender?: string;
  /** Where the network is slow: so much arrives in time. What is longer than all of it is left out, and holds up nothing. */
  readonly room?: number;
  /** For a device that can't take the oldest ones: they must not hide what has come since. */
  readonly isNewestFirst?: boolean;
};

/** What waits for a person, as much as one reply holds: signals first, then the oldest. */
export function readInbox(
  server: Server,
  recipient: string,
  { sender, room = REPLY_BYTES, isNewestFirst = false }: InboxWish = {},
): InboxItem[] {
  const senders = sender === undefined ? waitingSenders(server, recipient) : [sender];
  const find = server.sql<{ sender: string; id: string; is_message: number; nonce: Buffer; ciphertext: Buffer }>(
    'SELECT sender, id, is_message, nonce, ciphertext FROM envelopes WHERE seq = ?',
  );
  const longest = within(room, SHORTEST_REPLY_BYTES, REPLY_BYTES);
  const queues = senders.map(from => [
    ...waitingFrom(server, recipient, from, longest, 'signals'),
    ...waitingFrom(server, recipient, from, longest, isNewestFirst ? 'newest messages' : 'oldest messages'),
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

/** Each in the order of its index: a contact may have left so much that sorting it would hold up everybody. */
const QUEUES = {
  signals: 'is_message = 0 ORDER BY seq',
  'oldest messages': 'is_message = 1 ORDER BY seq',
  'newest messages': 'is_message = 1 ORDER BY seq DESC',
};

function waitingFrom(
  { sql, now }: Server,
  recipient: string,
  sender: string,
  room: number,
  queue: keyof typeof QUEUES,
): Waiting[] {
  return sql<Waiting>(
    `SELECT seq, is_message, length(ciphertext) AS bytes FROM envelopes
     WHERE recipient = ? AND sender = ? AND state = ${WAITING} AND expires > ? AND 2 * length(ciphertext) + ${ITEM_FRAME} <= ?
       AND ${QUEUES[queue]} LIMIT ${MOST_ITEMS}`,
  ).all(recipient, sender, now(), room);
}

/** Whoever has something waiting for a person. Another one begins each time, so that the largest item has its turn as well. */
function waitingSenders({ sql }: Server, recipient: string): string[] {
  const next = `SELECT MIN(sender) FROM envelopes WHERE recipient = @recipient AND state = ${WAITING}`;
  const senders = sql<{ sender: string }>(
    `WITH RECURSIVE senders (sender) AS (
       ${next} UNION ALL SELECT (${next} AND sender > senders.sender) FROM senders WHERE sender IS NOT NULL
     ) SELECT sender FROM senders WHERE sender IS NOT NULL`,
  )
    .all({ recipient })
    .map(({ sender }) => sender);
  const first = randomInt(senders.length + 1);
  return [...senders.slice(first), ...senders.slice(0, first)].slice(0, MOST_ITEMS);
}

/** The recipient has the envelope. What stays of a message outlives every repeat that its sender may still make. */
export function acknowledgeEnvelope(server: Server, recipient: string, sender: string, id: string): void {
  takeEnvelope(server, recipient, sender, id);
  server.follow.acknowledged(recipient, sender, id);
}

/** Only the envelope is taken: what belongs to it stays. */
export function takeEnvelope(server: Server, recipient: string, sender: string, id: string): void {
  settle(server, TAKEN, recipient, sender, id);
}

/** The sender takes back what hasn't arrived yet. From now on the id is refused, also when it never came. */
export function withdrawEnvelope(server: Server, recipient: string, sender: string, id: string): void {
  settle(server, WITHDRAWN, recipient, sender, id);
  // From anybody else it would be refused anyway.
  if (isPaired(server, sender, recipient)) {
    server
      .sql(
        `INSERT OR IGNORE INTO envelopes (recipient, sender, id, state, is_message, expires, digest)
         VALUES (?, ?, ?, ${WITHDRAWN}, 1, ?, '')`,
      )
      .run(recipient, sender, id, server.now() + RETENTION_MS);
  }
  server.follow.withdrawn(recipient, sender, id);
}

function settle(server: Server, state: number, recipient: string, sender: string, id: string): void {
  server
    .sql(
      `UPDATE envelopes SET state = ?, nonce = NULL, ciphertext = NULL,
         expires = CASE WHEN is_message THEN ? ELSE MAX(expires, ?) END
       WHERE recipient = ? AND sender = ? AND id = ? AND state = ${WAITING}`,
    )
    .run(state, server.now() + RETENTION_MS, server.now() + DAY_MS, recipient, sender, id);
}

/** What became of an envelope, as far as the server still knows. */
export function envelopeState(
  { sql }: Server,
  recipient: string,
  sender: string,
  id: string,
): 'waiting' | 'taken' | 'withdrawn' | undefined {
  const held = sql<{ state: number }>('SELECT state FROM envelopes WHERE recipient = ? AND sender = ? AND id = ?').get(
    recipient,
    sender,
    id,
  );
  return held && (['waiting', 'taken', 'withdrawn'] as const)[held.state];
}

export function dropEnvelopesBetween({ sql }: Server, one: string, other: string): void {
  const drop = sql(`DELETE FROM envelopes WHERE recipient = ? AND sender = ? AND state = ${WAITING}`);
  drop.run(one, other);
  drop.run(other, one);
}
