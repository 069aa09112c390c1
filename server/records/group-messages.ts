import { randomInt } from 'node:crypto';
import { clearAway } from '../ground/clearing';
import { requireSenderRoom } from '../ground/disk-room';
import type { BoxBytes } from '../ground/fields';
import { Refusal } from '../ground/refusal';
import { digest } from '../ground/secret';
import type { Server } from '../ground/server';
import type { Member } from './groups';
import { idTaken, RETENTION_MS } from './inbox';
import { MOST_ITEMS, shareReply } from './inbox-reply';

/** What one reply may hold, less the frame around its items. */
const REPLY_BYTES = 2 * 2 ** 20 - 1024;
/** Around the hex texts of one row. */
const ROW_FRAME = 1200;

/** How far a row has got on its way to the recipient's devices. */
const WAITING = 0;
/** The message has been read, its file not yet. */
export const ANNOUNCED = 1;
export const TAKEN = 2;
export const REJECTED = 3;

/*
 * A message lies here once, with a row for each member of that moment: it holds the key, sealed for that person and stay. One
 * that was taken back leaves its id, so that a late repeat doesn't bring it again. `size` is what all of it takes, with the keys.
 */
export const groupMessageTables = `
  CREATE TABLE IF NOT EXISTS group_messages (
    message INTEGER PRIMARY KEY,
    group_id TEXT NOT NULL REFERENCES group_chats ON DELETE CASCADE,
    sender TEXT NOT NULL,
    id TEXT NOT NULL,
    author INTEGER NOT NULL REFERENCES group_members,
    revision INTEGER NOT NULL,
    kind TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    expires INTEGER NOT NULL,
    digest TEXT NOT NULL,
    size INTEGER NOT NULL,
    nonce BLOB,
    ciphertext BLOB,
    UNIQUE (group_id, sender, id)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS group_messages_by_expiry ON group_messages (expires);
  CREATE INDEX IF NOT EXISTS group_messages_by_author ON group_messages (author);
  CREATE TABLE IF NOT EXISTS group_rows (
    membership INTEGER NOT NULL REFERENCES group_members ON DELETE CASCADE,
    seq INTEGER NOT NULL,
    message INTEGER NOT NULL REFERENCES group_messages ON DELETE CASCADE,
    state INTEGER NOT NULL,
    hidden INTEGER NOT NULL DEFAULT 0,
    read_at INTEGER,
    nonce BLOB NOT NULL,
    ciphertext BLOB NOT NULL,
    UNIQUE (membership, seq)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS group_rows_by_message ON group_rows (message, membership, read_at);
  CREATE INDEX IF NOT EXISTS waiting_group_rows ON group_rows (membership, seq) WHERE state = ${WAITING};`;

export type GroupPost = {
  readonly id: string;
  readonly revision: number;
  readonly kind: string;
  readonly payload: BoxBytes;
  readonly capsules: readonly (BoxBytes & { readonly recipient: string })[];
};

export type SentMessage = {
  readonly message: number;
  readonly sender: string;
  readonly id: string;
  readonly createdAt: number;
  readonly expires: number;
  readonly digest: string;
  readonly isWithdrawn: 0 | 1;
};

export function findMessage({ sql }: Server, groupId: string, sender: string, id: string): SentMessage | undefined {
  return sql<SentMessage>(
    `SELECT message, sender, id, created_at AS createdAt, expires, digest, ciphertext IS NULL AS isWithdrawn
     FROM group_messages WHERE group_id = ? AND sender = ? AND id = ?`,
  ).get(groupId, sender, id);
}

/** Whether a post is only repeated, because its answer was lost. */
export function isRepeated(server: Server, { groupId, person, epoch }: Member, post: GroupPost): boolean {
  const held = findMessage(server, groupId, person, post.id);
  if (held?.isWithdrawn) throw new Refusal(410, 'Сообщение отозвано.');
  if (held && held.digest !== contentDigest(epoch, post)) throw idTaken();
  return held !== undefined;
}

function contentDigest(epoch: string, { kind, payload, capsules }: GroupPost): string {
  const boxes = capsules.flatMap(({ recipient, nonce, ciphertext }) => [recipient, nonce, ciphertext]);
  return digest(epoch, kind, payload.nonce, payload.ciphertext, ...boxes);
}

/** Puts a message into the histories of those whom its capsules name. The author's own devices find it there as well. */
export function postToGroup(server: Server, author: Member, readers: readonly Member[], post: GroupPost): void {
  const { sql } = server;
  const now = server.now();
  const bytes = post.capsules.reduce((sum, { ciphertext }) => sum + ciphertext.length, post.payload.ciphertext.length);
  requireSenderRoom(server, author.person, post.payload.ciphertext.length);
  const { lastInsertRowid: message } = sql(
    `INSERT INTO group_messages
       (group_id, sender, id, author, revision, kind, created_at, expires, digest, size, nonce, ciphertext)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
  ).run(
    ...[author.groupId, author.person, post.id, author.membership, post.revision, post.kind, now, now + RETENTION_MS],
    ...[contentDigest(author.epoch, post), bytes, post.payload.nonce, post.payload.ciphertext],
  );
  const capsules = new Map(post.capsules.map(capsule => [capsule.recipient, capsule]));
  const count = sql<{ seq: number }>(
    'UPDATE group_members SET last_seq = last_seq + 1 WHERE membership = ? RETURNING last_seq AS seq',
  );
  const add = sql(
    'INSERT INTO group_rows (membership, seq, message, state, nonce, ciphertext) VALUES (?, ?, ?, ?, ?, ?)',
  );
  const reached: string[] = [];
  for (const { membership, person, joinedAt } of readers) {
    const capsule = capsules.get(person);
    if (!capsule) continue;
    const { seq } = count.get(membership)!;
    const state = membership === author.membership ? TAKEN : WAITING;
    add.run(membership, seq, message, state, capsule.nonce, capsule.ciphertext);
    if (joinedAt) reached.push(person);
  }
  server.events.changed(reached, 'groups');
}

const SOON_MS = 7 * 86_400_000;
const LONGEST_WAIT_MS = 365 * 86_400_000;

/**
 * A text stays as long as a member still waits for it, or it waits for somebody who is invited, for a year at most: plans that
 * went on without them begin with one. So do receipts and reactions: nobody says them twice. Files take too much room for that.
 */
export function keepWaiting({ sql, now }: Server): void {
  sql(
    `UPDATE group_messages SET expires = MAX(expires, @now) + ${SOON_MS}
     WHERE expires <= @now + ${SOON_MS} AND created_at > @now - ${LONGEST_WAIT_MS}
       AND kind IN ('text', 'receipt', 'reaction')
       AND EXISTS (SELECT 1 FROM group_rows JOIN group_members USING (membership)
         WHERE message = group_messages.message AND group_rows.state = ${WAITING} AND seq > cutoff
           AND group_members.state IN ('active', 'invited'))`,
  ).run({ now: now() });
}

/** Somebody doesn't join: what waits for them does so in vain. */
export function dropWaiting(server: Server, groupId: string, person: string): void {
  const place = server
    .sql<{ membership: number; seq: number }>(
      `UPDATE group_members SET cutoff = last_seq
       WHERE group_id = ? AND person = ? AND state = 'invited' AND cutoff < last_seq
       RETURNING membership, last_seq AS seq`,
    )
    .get(groupId, person);
  if (place) clearAway(server, 'place', String(place.membership), String(place.seq));
}

/** What a reply shows of a row before it takes the whole of it. */
type RowSize = {
  readonly row: number;
  readonly seq: number;
  readonly bytes: number;
};

const SIZES = `SELECT group_rows.rowid AS row, seq, length(group_messages.ciphertext) + length(group_rows.ciphertext) AS bytes,
    sender
  FROM group_rows JOIN group_messages USING (message)`;
/** What somebody wrote whose account is deleted is only still to be erased. */
const IS_KEPT = `NOT EXISTS (SELECT 1 FROM clearings WHERE kind = 'person' AND clearings.id = sender)`;
/** What a member hasn't cleared away, or was written while they were invited at last. */
const IS_SHOWN = 'seq > (SELECT cutoff FROM group_members WHERE membership = @membership)';
const sizeOf = ({ bytes }: RowSize) => 2 * bytes + ROW_FRAME;

/**
 * What waits for a person in all their groups. Another group begins each time: one whose messages can't be taken holds up no
 * other.
 */
export function readGroupInbox(server: Server, person: string): object[] {
  const { sql, now } = server;
  const memberships = sql<{ membership: number }>(
    `SELECT membership FROM group_members WHERE person = ? AND state = 'active' AND EXISTS (
       SELECT 1 FROM group_rows WHERE group_rows.membership = group_members.membership AND state = ${WAITING}
         AND seq > cutoff)`,
  ).all(person);
  const first = randomInt(memberships.length + 1);
  // Looking behind all that one person wrote could take long: it is gone in a moment.
  const waiting = sql<RowSize>(
    `SELECT * FROM (${SIZES} WHERE membership = @membership AND state = ${WAITING} AND ${IS_SHOWN} AND expires > @now
       ORDER BY seq LIMIT ${MOST_ITEMS}) WHERE ${IS_KEPT}`,
  );
  const queues = [...memberships.slice(first), ...memberships.slice(0, first)].map(({ membership }) =>
    waiting.all({ membership, now: now() }),
  );
  return shareReply(queues, REPLY_BYTES, sizeOf).map(({ row }) => rowOf(server, row));
}

/** What a member may still read, of `@membership` and by the time `@now`. */
const READABLE = `membership = @membership AND hidden = 0 AND expires > @now AND group_messages.ciphertext IS NOT NULL
  AND ${IS_SHOWN} AND ${IS_KEPT}`;

/**
 * Rows of one stay, in their order: the newest, those right below `before`, or those right above `after`. `hasMore`: there
 * are others below them.
 */
export function readHistory(
  server: Server,
  { membership }: Member,
  { limit, before, after }: { limit: number; before?: number | undefined; after?: number | undefined },
): { items: object[]; first?: number; last?: number; hasMore: boolean } {
  const { sql, now } = server;
  const visible = `${SIZES} WHERE ${READABLE}`;
  const below = sql<RowSize>(`${visible} AND seq < @from ORDER BY seq DESC LIMIT @limit`);
  const above = sql<RowSize>(`${visible} AND seq > @from ORDER BY seq LIMIT @limit`);
  const range = { membership, now: now(), limit };
  const rows =
    after === undefined
      ? below.all({ ...range, from: before ?? Number.MAX_SAFE_INTEGER })
      : above.all({ ...range, from: after });
  const fitting = shareReply([rows], REPLY_BYTES, sizeOf).sort((one, other) => one.seq - other.seq);
  const items = fitting.map(({ row }) => rowOf(server, row));
  if (!fitting[0]) return { items, hasMore: false };
  const first = fitting[0].seq;
  const hasMore = below.get({ ...range, from: first, limit: 1 }) !== undefined;
  return { items, first, last: fitting.at(-1)!.seq, hasMore };
}

type FullRow = {
  readonly groupId: string;
  readonly recipient: string;
  readonly recipientEpoch: string;
  readonly id: string;
  readonly sender: string;
  readonly senderEpoch: string;
  readonly revision: number;
  readonly seq: number;
  readonly createdAt: number;
  readonly expiresAt: number;
  readonly kind: string;
  readonly senderName: string;
  readonly senderColorIndex: number;
};

/** A row as a device reads it. */
function rowOf({ sql }: Server, row: number): object {
  const { capsule_nonce, capsule, nonce, ciphertext, bytes, parts, isComplete, ...rest } = sql<
    FullRow & { capsule_nonce: Buffer; capsule: Buffer; nonce: Buffer; ciphertext: Buffer } & {
      bytes: number | null;
      parts: number;
      isComplete: 0 | 1;
    }
  >(
    `SELECT sent.group_id AS groupId, reader.person AS recipient, reader.epoch AS recipientEpoch, sent.id, sent.sender,
       author.epoch AS senderEpoch, revision, seq, sent.created_at AS createdAt, sent.expires AS expiresAt, kind,
       author.name AS senderName, author.color AS senderColorIndex,
       group_rows.nonce AS capsule_nonce, group_rows.ciphertext AS capsule, sent.nonce, sent.ciphertext,
       bytes, parts, is_complete AS isComplete
     FROM group_rows
     JOIN group_messages AS sent USING (message)
     JOIN group_members AS reader ON reader.membership = group_rows.membership
     JOIN group_members AS author ON author.membership = sent.author
     LEFT JOIN group_files AS file ON file.group_id = sent.group_id AND file.sender = sent.sender AND file.id = sent.id
     WHERE group_rows.rowid = ?`,
  ).get(row)!;
  return {
    ...rest,
    format: 2,
    capsule: { nonce: capsule_nonce.toString('hex'), ciphertext: capsule.toString('hex') },
    payload: { nonce: nonce.toString('hex'), ciphertext: ciphertext.toString('hex') },
    ...(bytes !== null && { file: { bytes, parts, ...(!isComplete && { pending: true }) } }),
  };
}

/** The row of a message that a person may read in their present stay. */
export function findReadableRow(
  { sql, now }: Server,
  { membership, groupId }: Member,
  sender: string,
  id: string,
): { message: number } | undefined {
  return sql<{ message: number }>(
    `SELECT message FROM group_rows JOIN group_messages USING (message)
     WHERE group_id = @groupId AND sender = @sender AND id = @id AND ${READABLE}`,
  ).get({ groupId, sender, id, membership, now: now() });
}

/** Whether the author is still in the group, and hasn't left it since. */
export function isAuthorThere({ sql }: Server, message: number): boolean {
  const author = sql(
    `SELECT 1 FROM group_messages JOIN group_members ON membership = author WHERE message = ? AND state = 'active'`,
  );
  return author.get(message) !== undefined;
}
