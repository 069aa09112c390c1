import { randomInt } from 'node:crypto';
import { within } from '@/basics/within';
import { requireDiskRoom } from '../ground/disk-room';
import type { BoxBytes } from '../ground/fields';
import { Refusal } from '../ground/refusal';
import { digest } from '../ground/secret';
import type { Server } from '../ground/server';
import {
  findDevice,
  isWaitedFor,
  keepForOthers,
  lateEnvelopeTables,
  silentDevice,
  stopWaiting,
} from './late-envelopes';
import { isPaired } from './pairs';

const DAY_MS = 86_400_000;
export const RETENTION_MS = 30 * DAY_MS;
/** What was sent to one person waits for them as long as that, wherever they are. */
export const WAITING_MS = 365 * DAY_MS;
const SIGNAL_MS = 120_000;

/** Ciphertext that one sender may have waiting for one person, or in one secure room. */
const MOST_WAITING_BYTES = 2 ** 30;
/** Signals of one sender that may wait for one person: a call takes a few dozen. */
const MOST_WAITING_SIGNALS = 500;
export const MOST_ITEMS = 100;
/** Envelopes that one clearing up takes from a silent device, so that no request waits for a long one. */
const MOST_FORGOTTEN = 500;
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
 * An envelope that was taken or withdrawn leaves its row: a late repeat must neither be delivered again nor fail. Its
 * content goes with it, once no other device waits for that. The triggers keep the sum of what waits, so that no post has to
 * count it; the server once kept one for each sender alone.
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
  CREATE TABLE IF NOT EXISTS waiting_sums (
    sender TEXT NOT NULL,
    place TEXT NOT NULL,
    bytes INTEGER NOT NULL,
    PRIMARY KEY (sender, place)
  ) STRICT, WITHOUT ROWID;
  INSERT INTO waiting_sums SELECT sender, recipient, sum(length(ciphertext)) FROM envelopes
    WHERE EXISTS (SELECT 1 FROM sqlite_master WHERE name = 'count_posted') AND state = ${WAITING} GROUP BY sender, recipient;
  DROP TRIGGER IF EXISTS count_posted;
  DROP TRIGGER IF EXISTS count_settled;
  DROP TRIGGER IF EXISTS count_dropped;
  DROP TABLE IF EXISTS waiting_bytes;
  CREATE TRIGGER IF NOT EXISTS sum_posted AFTER INSERT ON envelopes WHEN NEW.state = ${WAITING} BEGIN
    INSERT INTO waiting_sums VALUES (NEW.sender, NEW.recipient, length(NEW.ciphertext))
      ON CONFLICT DO UPDATE SET bytes = bytes + excluded.bytes;
  END;
  CREATE TRIGGER IF NOT EXISTS sum_settled AFTER UPDATE OF state ON envelopes
    WHEN OLD.state = ${WAITING} AND NEW.state <> ${WAITING} BEGIN
    UPDATE waiting_sums SET bytes = bytes - length(OLD.ciphertext) WHERE sender = OLD.sender AND place = OLD.recipient;
  END;
  CREATE TRIGGER IF NOT EXISTS sum_dropped AFTER DELETE ON envelopes WHEN OLD.state = ${WAITING} BEGIN
    UPDATE waiting_sums SET bytes = bytes - length(OLD.ciphertext) WHERE sender = OLD.sender AND place = OLD.recipient;
  END;
  ${lateEnvelopeTables}`;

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
  const held = findEnvelope(server, recipient, sender, id);
  if (held?.state === WITHDRAWN) throw new Refusal(410, 'Сообщение отозвано.');
  if (held && held.digest !== content) throw idTaken();
  if (held) return;

  requireWaitingRoom(server, sender, recipient, box.ciphertext.length);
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
    server.now() + (isBrief ? SIGNAL_MS : WAITING_MS),
    content,
    box.nonce,
    box.ciphertext,
  );
  server.events.changed([recipient], 'personal');
}

/** Refuses what the server has no more room for until the person, or the room, has received what the sender sent before. */
export function requireWaitingRoom(server: Server, sender: string, place: string, bytes: number): void {
  requireDiskRoom(server, bytes);
  const waiting = server
    .sql<{ bytes: number }>('SELECT bytes FROM waiting_sums WHERE sender = ? AND place = ?')
    .get(sender, place);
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
  const senders = sender === undefined ? waitingSenders(server, reader) : [sender];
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

/**
 * The recipient has the envelope, at least on one device. The others still get it: who says no name takes it for all of them.
 * What stays of a message outlives every repeat that its sender may still make.
 */
export function acknowledgeEnvelope(
  server: Server,
  recipient: string,
  sender: string,
  id: string,
  installation?: string,
): void {
  const device = installation === undefined ? undefined : findDevice(server, recipient, installation);
  const held = findEnvelope(server, recipient, sender, id);
  if (held) {
    // A call that one device has taken must not ring late on another.
    const isBrief = held.is_message === 0 && held.expires <= server.now() + SIGNAL_MS;
    if (device !== undefined && held.state === WAITING && !isBrief) keepForOthers(server, recipient, device, held.seq);
    else stopWaiting(server, held.seq, device);
  }
  server.follow.acknowledged(recipient, sender, id);
  if (!held || !isWaitedFor(server, held.seq)) finish(server, recipient, sender, id);
  else if (held.state === WAITING) server.sql(`UPDATE envelopes SET state = ${TAKEN} WHERE seq = ?`).run(held.seq);
}

/** All devices that are waited for have the envelope. */
function finish(server: Server, recipient: string, sender: string, id: string): void {
  takeEnvelope(server, recipient, sender, id);
  server.follow.finished(recipient, sender, id);
}

/** Only the envelope is taken: what belongs to it stays. */
export function takeEnvelope(server: Server, recipient: string, sender: string, id: string): void {
  settle(server, TAKEN, recipient, sender, id);
}

/**
 * The sender takes back what hasn't arrived yet, or not on all devices. From now on the id is refused, also when it never came.
 */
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

/** Drops the content. What somebody has taken stays taken. */
function settle(server: Server, state: number, recipient: string, sender: string, id: string): void {
  const held = findEnvelope(server, recipient, sender, id);
  if (!held || held.isEmpty === 1) return;
  stopWaiting(server, held.seq);
  server
    .sql(
      `UPDATE envelopes SET state = iif(state = ${WAITING}, ?, state), nonce = NULL, ciphertext = NULL,
         expires = CASE WHEN is_message THEN ? ELSE MAX(expires, ?) END WHERE seq = ?`,
    )
    .run(state, server.now() + RETENTION_MS, server.now() + DAY_MS, held.seq);
}

type HeldEnvelope = {
  readonly seq: number;
  readonly state: number;
  readonly digest: string;
  readonly is_message: 0 | 1;
  readonly expires: number;
  readonly isEmpty: 0 | 1;
};

function findEnvelope({ sql }: Server, recipient: string, sender: string, id: string): HeldEnvelope | undefined {
  return sql<HeldEnvelope>(
    `SELECT seq, state, digest, is_message, expires, ciphertext IS NULL AS isEmpty FROM envelopes
     WHERE recipient = ? AND sender = ? AND id = ?`,
  ).get(recipient, sender, id);
}

/** What became of an envelope, as far as the server still knows. */
export function envelopeState(
  server: Server,
  recipient: string,
  sender: string,
  id: string,
): 'waiting' | 'taken' | 'withdrawn' | undefined {
  const held = findEnvelope(server, recipient, sender, id);
  return held && (['waiting', 'taken', 'withdrawn'] as const)[held.state];
}

/** SQL for the rows of `table` that nobody has taken, of files or videos: what one device has waits at nobody's expense. */
export const isUntaken = (table: string) => `NOT EXISTS (SELECT 1 FROM envelopes AS taken WHERE state = ${TAKEN}
  AND taken.recipient = ${table}.recipient AND taken.sender = ${table}.sender AND taken.id = ${table}.id)`;

export function dropEnvelopesBetween({ sql }: Server, one: string, other: string): void {
  const drop = sql(`DELETE FROM envelopes WHERE recipient = ? AND sender = ? AND state = ${WAITING}`);
  const dropLate = sql(
    `DELETE FROM envelopes WHERE seq IN
       (SELECT seq FROM inbox_devices CROSS JOIN late_envelopes USING (device) WHERE owner = ? AND sender = ?)`,
  );
  for (const sides of [
    [one, other],
    [other, one],
  ]) {
    drop.run(...sides);
    dropLate.run(...sides);
  }
}

/** The sender deletes what has arrived: who hasn't seen it yet needn't. */
export function dropLateEnvelope(server: Server, sender: string, id: string): void {
  const recipients = server.sql<{ recipient: string }>(
    `SELECT recipient FROM pairs CROSS JOIN envelopes ON recipient = peer
     WHERE owner = @sender AND sender = @sender AND id = @id AND state = ${TAKEN}`,
  );
  for (const { recipient } of recipients.all({ sender, id })) settle(server, TAKEN, recipient, sender, id);
}

/** A person's device that was silent for too long loses what others of theirs have, some of it at once. */
export function forgetSilentDevice(server: Server): void {
  const device = silentDevice(server);
  if (device === undefined) return;
  const late = server
    .sql<{ seq: number; recipient: string; sender: string; id: string }>(
      `SELECT seq, recipient, envelopes.sender, id FROM late_envelopes CROSS JOIN envelopes USING (seq)
       WHERE device = ? LIMIT ${MOST_FORGOTTEN}`,
    )
    .all(device);
  for (const { seq, recipient, sender, id } of late) {
    stopWaiting(server, seq, device);
    if (!isWaitedFor(server, seq)) finish(server, recipient, sender, id);
  }
  if (late.length < MOST_FORGOTTEN) server.sql('DELETE FROM inbox_devices WHERE device = ?').run(device);
}
