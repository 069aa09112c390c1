/*
 * Keeps rooms as numbered logs of sealed messages, and decides who writes to them and who reads
 * which part. `appendPacket` answers repeats, checks the sender and the place, stores the packet
 * and moves the room's `last_seq` and `epoch` on. A commit can also change the policy and end
 * stays, while a welcome begins them. `readStream` gives a device its part in pages, and
 * `acknowledge` drops what the readers have. Writing needs both a place in the policy and a
 * running stay.
 */
import { createHash } from 'node:crypto';
import { isExactRecord } from '@/basics/record-checks';
import { isAllowedChange, isSamePolicy, mayClose, readPolicy } from '@/native/secure-engine/policies';
import type { SecureChatContext, SecureMember, SecurePolicy } from '@/native/secure-engine/records';
import { contextTuple, domainBytes } from '@/native/secure-engine/signed-bytes';
import { requireSenderRoom } from '../ground/disk-room';
import { invalid, readId, readInteger, readKey, readList } from '../ground/fields';
import { Refusal } from '../ground/refusal';
import type { Request, Server } from '../ground/server';
import { administratorsOnly, findMember } from './groups';
import { RETENTION_MS } from './inbox';
import { findPair, hasBlocked } from './pairs';
import { followClosing, followPolicy } from './secure-groups';
import { LONGEST_PAYLOAD, type Packet } from './secure-packets';
import { forgetRenewals, mayRenewInstead, noteRenewal, renewalTable } from './secure-renewals';

/*
 * Each room is one ordered log of sealed messages. `secure_stays` says which part of it a device gets: from its invitation to its
 * removal. `secure_messages` outlives the log, so that a message which is repeated or was taken back is known.
 */
export const secureRoomTables = `
  CREATE TABLE IF NOT EXISTS secure_preparations (
    room TEXT PRIMARY KEY,
    preparation TEXT NOT NULL,
    attempt TEXT,
    expires INTEGER NOT NULL
  ) STRICT;
  CREATE TABLE IF NOT EXISTS secure_rooms (
    id TEXT PRIMARY KEY,
    context TEXT NOT NULL,
    genesis TEXT NOT NULL,
    policy TEXT NOT NULL,
    epoch INTEGER NOT NULL DEFAULT 1,
    last_seq INTEGER NOT NULL DEFAULT 0,
    is_closed INTEGER NOT NULL DEFAULT 0
  ) STRICT, WITHOUT ROWID;
  CREATE TABLE IF NOT EXISTS secure_stays (
    room TEXT NOT NULL REFERENCES secure_rooms ON DELETE CASCADE,
    device TEXT NOT NULL REFERENCES secure_devices ON DELETE CASCADE,
    joined_seq INTEGER NOT NULL,
    left_seq INTEGER,
    acked_seq INTEGER NOT NULL,
    PRIMARY KEY (device, room)
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX IF NOT EXISTS secure_stays_by_room ON secure_stays (room);
  CREATE TABLE IF NOT EXISTS secure_log (
    room TEXT NOT NULL REFERENCES secure_rooms ON DELETE CASCADE,
    seq INTEGER NOT NULL,
    id TEXT NOT NULL,
    sender TEXT NOT NULL,
    device TEXT NOT NULL,
    kind TEXT NOT NULL,
    payload BLOB NOT NULL,
    metadata TEXT,
    recipients TEXT NOT NULL,
    comes_back INTEGER NOT NULL,
    expires INTEGER NOT NULL,
    UNIQUE (room, seq)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS secure_log_by_expiry ON secure_log (expires);
  CREATE TABLE IF NOT EXISTS secure_messages (
    room TEXT NOT NULL REFERENCES secure_rooms ON DELETE CASCADE,
    device TEXT NOT NULL,
    message TEXT NOT NULL,
    wire TEXT NOT NULL,
    seq INTEGER,
    epoch INTEGER NOT NULL,
    expires INTEGER NOT NULL,
    UNIQUE (room, device, message)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS secure_messages_by_expiry ON secure_messages (expires);
  ${renewalTable}`;

export type SecureRoom = {
  readonly id: string;
  readonly context: SecureChatContext;
  readonly genesis: string;
  readonly policy: SecurePolicy;
  readonly epoch: number;
  readonly lastSeq: number;
  readonly isClosed: 0 | 1;
};

/**
 * `joinedSeq` is left out and `leftSeq` is included: joined at 7 and left at 20 means messages 8
 * to 20. Null means that the stay goes on.
 */
type Stay = {
  readonly joinedSeq: number;
  readonly leftSeq: number | null;
};

/** Known by the message that it carries. Without `seq` it was taken back before it came. */
export type KnownMessage = {
  readonly wire: string;
  readonly seq: number | null;
  readonly epoch: number;
};

const MOST_ITEMS = 32;
const MOST_DROPPED = 500;

export function readContext(value: unknown): SecureChatContext {
  if (isExactRecord(value, ['kind', 'groupId']) && value.kind === 'group') {
    return { kind: 'group', groupId: readId(value.groupId) };
  }
  if (!isExactRecord(value, ['kind', 'accounts', 'pairEpoch']) || value.kind !== 'peer') throw invalid();
  const [one, other] = readList(value.accounts, 2, 2, readKey) as [string, string];
  // Rising order gives each pair one spelling. Equal or swapped accounts are refused, so the same
  // pairing can't stand for two rooms.
  if (one >= other) throw invalid();
  return { kind: 'peer', accounts: [one, other], pairEpoch: readId(value.pairEpoch) };
}

/** The members of the room that `context` stands for. */
export function readRoomPolicy(value: unknown, context: SecureChatContext): SecurePolicy {
  const policy = readPolicy(value);
  // The policy has to name the room that the context hashes to: the first 64 hex digits of the
  // SHA-512, or 256 bits. Otherwise a policy for one chat could be used in another. An unreadable
  // policy fails the same comparison.
  const room = createHash('sha512').update(domainBytes('conversation', contextTuple(context)));
  if (policy?.conversation !== room.digest('hex').slice(0, 64)) throw invalid();
  return policy;
}

/** Refuses to let devices into the room whose people don't belong to the chat by now. */
export function requireAudience(server: Server, context: SecureChatContext, members: readonly SecureMember[]): void {
  const belongs = ({ account }: SecureMember) =>
    context.kind === 'group' ? findMember(server, context.groupId, account) : context.accounts.includes(account);
  if ((context.kind === 'peer' && !isOpenPair(server, context)) || !members.every(belongs)) {
    throw new Refusal(403, 'Обновите список контактов и повторите действие.');
  }
}

/** The two are contacts, of the same pairing, and neither has blocked the other. */
function isOpenPair(server: Server, { accounts: [one, other], pairEpoch }: SecureChatContext & { kind: 'peer' }) {
  // Either one's block shuts the room, so both directions are looked up. A room of another pairing
  // epoch stays shut even if the two are contacts again.
  const pair = findPair(server, one, other);
  return (
    pair?.active === 1 && pair.epoch === pairEpoch && !hasBlocked(server, one, other) && !hasBlocked(server, other, one)
  );
}

export function findRoom({ sql }: Server, id: string): SecureRoom | undefined {
  const row = sql<{ context: string; policy: string } & Omit<SecureRoom, 'context' | 'policy'>>(
    'SELECT id, context, genesis, policy, epoch, last_seq AS lastSeq, is_closed AS isClosed FROM secure_rooms WHERE id = ?',
  ).get(id);
  return row && { ...row, context: JSON.parse(row.context), policy: JSON.parse(row.policy) };
}

function findStay({ sql }: Server, room: string, device: string): Stay | undefined {
  return sql<Stay>(
    'SELECT joined_seq AS joinedSeq, left_seq AS leftSeq FROM secure_stays WHERE room = ? AND device = ?',
  ).get(room, device);
}

/**
 * A stay that has ended passes too, since a removed device may still read and acknowledge its
 * part. Whoever checks for writing has to look at `leftSeq` as well.
 */
export function requireStay(server: Server, room: string, device: string): Stay {
  return findStay(server, room, device) ?? notInRoom();
}

export function notInRoom(): never {
  throw new Refusal(403, 'Это устройство не участвует в чате.');
}

/** The stream of the device begins behind `seq`. */
export function beginStay({ sql }: Server, room: string, device: string, seq: number): void {
  // A welcome at 8 begins the stay at 7, so the device gets the welcome itself. `acked_seq` starts
  // there too, which keeps later rows from being dropped before the device has them. For a device
  // that comes back, this overwrites the earlier stay.
  sql(
    `INSERT INTO secure_stays VALUES (@room, @device, @seq, NULL, @seq)
     ON CONFLICT DO UPDATE SET joined_seq = @seq, left_seq = NULL, acked_seq = @seq`,
  ).run({ room, device, seq });
}

/** Tells the devices of everybody who belongs to the room. */
export function tellRoom({ sql, events }: Server, room: string): void {
  const people = sql<{ person: string }>(
    `SELECT DISTINCT person FROM secure_stays JOIN secure_devices USING (device) WHERE room = ? AND left_seq IS NULL`,
  ).all(room);
  events.changed(
    people.map(({ person }) => person),
    'secure',
  );
}

export function findKnown({ sql }: Server, room: string, device: string, message: string): KnownMessage | undefined {
  return sql<KnownMessage>(
    'SELECT wire, seq, epoch FROM secure_messages WHERE room = ? AND device = ? AND message = ?',
  ).get(room, device, message);
}

/** Remembers what became of a message: `seq` is null for one that was taken back. */
export function noteMessage(
  { sql, now }: Server,
  room: string,
  device: string,
  { message, wire, seq, epoch }: KnownMessage & { readonly message: string },
): void {
  // The unique key makes a second note of the same message fail, so `findKnown` has to come first.
  sql('INSERT INTO secure_messages VALUES (?, ?, ?, ?, ?, ?, ?)').run(
    ...[room, device, message, wire, seq, epoch, now() + RETENTION_MS],
  );
}

/** Puts a message at the end of the log. A repeated one keeps its place. */
export function appendPacket(server: Server, roomId: string, sender: SecureMember, packet: Packet): KnownMessage {
  const { sql, now } = server;
  // Comes before the other checks: a sender who missed the first answer gets the same wire, `seq`
  // and epoch again, even if the room has moved on or closed meanwhile.
  const known = findKnown(server, roomId, sender.device, packet.message);
  if (known?.seq === null) throw new Refusal(410, 'Отправка отменена.');
  if (known) return known;
  const room = findRoom(server, roomId);
  // The policy and the stay can differ: a device that a commit has added can't write until its
  // welcome begins a stay.
  const isMember = room?.policy.members.some(member => member.device === sender.device);
  if (!room || !isMember || requireStay(server, roomId, sender.device).leftSeq !== null) return notInRoom();
  if (room.context.kind === 'peer' && !isOpenPair(server, room.context)) return notInRoom();
  // Whoever has signed out since has lost the keys: the message would count as sent, and be gone.
  if (room.context.kind === 'peer' && packet.kind !== 'welcome' && !hasOthers(server, roomId, sender)) {
    return notInRoom();
  }
  if (room.isClosed) throw new Refusal(410, 'Чат закрыт.');
  const { id, message, kind, payload, metadata, recipients, nextPolicy, instead, announces } = packet;
  // An ordinary packet must follow the very end of the log: with `lastSeq` 41 and epoch 3, it
  // needs `after` 41 and epoch 3. Of two devices that write at once, the second gets the 409. A
  // packet with `instead` skips that test, but must be a commit that keeps the policy, and
  // `mayRenewInstead` has to agree.
  const isInTime =
    instead === undefined
      ? packet.after === room.lastSeq && packet.epoch === room.epoch
      : nextPolicy !== null && isSamePolicy(room.policy, nextPolicy) && mayRenewInstead(server, room, sender, packet);
  if (!isInTime) throw movedOn();

  const seq = room.lastSeq + 1;
  // Counted from the packet, not from the room, which may be there already when a replacement
  // comes: another commit for epoch 5 leads to 6 again.
  const epoch = kind === 'commit' ? packet.epoch + 1 : room.epoch;
  requireSenderRoom(server, sender.account, payload.length + (metadata?.length ?? 0));
  // The server can't read the payload, so closing is announced in the metadata. The packet is
  // still stored, as the last one, and that's how the others learn of it.
  const isClosing = announces === 'close';
  if (isClosing && !mayClose(room.policy, sender)) return notInRoom();
  // Its own device can't know by itself how these end.
  const comesBack = kind === 'commit' || announces !== undefined;
  sql(
    `INSERT INTO secure_log (room, seq, id, sender, device, kind, payload, metadata, recipients, comes_back, expires)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
  ).run(
    ...[roomId, seq, id, sender.account, sender.device, kind, payload, metadata],
    ...[JSON.stringify(recipients.map(({ device }) => device)), comesBack ? 1 : 0, now() + RETENTION_MS],
  );
  // The maximum keeps the epoch from falling: in a room at 8, a replacement for epoch 5 leads to
  // 6, and the room stays at 8.
  sql('UPDATE secure_rooms SET last_seq = ?, epoch = ?, is_closed = ? WHERE id = ?').run(
    ...[seq, Math.max(epoch, room.epoch), isClosing ? 1 : 0, roomId],
  );
  if (isClosing) followClosing(server, room.context);
  if (nextPolicy) {
    // A commit with the same policy just renews keys, and is noted so that others can offer
    // another. A changed policy clears these notes, because the commits before it lead to the
    // former members.
    if (isSamePolicy(room.policy, nextPolicy)) noteRenewal(server, roomId, sender, packet, seq);
    else {
      changePolicy(server, room, sender, nextPolicy, seq);
      forgetRenewals(server, roomId);
      // Whoever asked to go is let go without a word.
      followPolicy(server, room.context, room.policy, nextPolicy, packet.removes ? 'removed' : 'left');
    }
  }
  // `room` was read before this packet, so a welcome can invite just those whom an earlier commit
  // has added. Other kinds of packets are refused when they name recipients.
  for (const { account, device } of recipients) {
    const isInvited = room.policy.members.some(member => member.device === device && member.account === account);
    if (!isInvited || kind !== 'welcome') throw invalid();
    if (!room.policy.administrators.includes(sender.device)) return notInRoom();
    // Whoever is there already would miss what they haven't read yet.
    if (findStay(server, roomId, device)?.leftSeq !== null) beginStay(server, roomId, device, seq - 1);
  }
  const noted = { wire: id, seq, epoch };
  noteMessage(server, roomId, sender.device, { ...noted, message });
  tellRoom(server, roomId);
  return noted;
}

/** Whether a device of somebody else still belongs to the room. */
function hasOthers({ sql }: Server, room: string, { account }: SecureMember): boolean {
  const other = sql(
    `SELECT 1 FROM secure_stays JOIN secure_devices USING (device)
     WHERE room = ? AND left_seq IS NULL AND person <> ? LIMIT 1`,
  ).get(room, account);
  return other !== undefined;
}

/** The room, when the device belongs to it and means the members whom it has now. */
export function requireAddressed(
  server: Server,
  roomId: string,
  device: string,
  { epoch, policyDigest }: Request['body'],
): SecureRoom {
  const room = findRoom(server, roomId);
  if (!room?.policy.members.some(member => member.device === device)) return notInRoom();
  const digest = createHash('sha256').update(domainBytes('policy', room.policy)).digest('hex');
  // The digest ties the request to the exact policy that the caller knows. An older epoch passes,
  // because renewals move it on without changing the policy: in a room at 6, epoch 4 is fine and 7
  // is refused.
  if (policyDigest !== digest || readInteger(epoch, 1) > room.epoch) throw movedOn();
  return room;
}

export const movedOn = () => new Refusal(409, 'Чат изменился. Обновите его и повторите действие.');

/** What others would refuse must not get in their way: only an administrator decides who belongs to a room. */
function changePolicy(
  server: Server,
  { id, policy, context }: SecureRoom,
  actor: SecureMember,
  next: SecurePolicy,
  seq: number,
): void {
  if (!isAllowedChange(policy, next, actor)) throw administratorsOnly();
  const isIn = (list: SecureMember[], device: string) => list.some(member => member.device === device);
  // In a group, just the new devices are checked against the chat. A member who has left it
  // meanwhile doesn't hold up other changes.
  const added = next.members.filter(({ device }) => !isIn(policy.members, device));
  requireAudience(server, context, added);
  server.sql('UPDATE secure_rooms SET policy = ? WHERE id = ?').run(JSON.stringify(next), id);
  // A removed device's stay ends at the commit's own `seq`, so it still receives the commit that
  // removes it. Added devices get their stay later, with the welcome.
  const end = server.sql('UPDATE secure_stays SET left_seq = ? WHERE room = ? AND device = ? AND left_seq IS NULL');
  for (const { device } of policy.members) if (!isIn(next.members, device)) end.run(seq, id, device);
}

type LogRow = {
  readonly seq: number;
  readonly id: string;
  readonly sender: string;
  readonly device: string;
  readonly kind: string;
  readonly payload: Buffer;
  readonly metadata: string | null;
};

/** What the device gets behind `after`, and up to where that is everything. */
export function readStream(server: Server, room: string, device: string, after: number): object {
  const { sql } = server;
  const { lastSeq } = findRoom(server, room) ?? notInRoom();
  const { joinedSeq, leftSeq } = requireStay(server, room, device);
  const head = lastSeq;
  if (after > head) throw invalid();
  const from = Math.max(after, joinedSeq);
  // A device that joined at 7 and asks from 0 starts behind 7, and one removed at 20 stops there
  // even if the log goes on to 35. The maximum keeps the range from turning negative when `after`
  // lies beyond the removal.
  const end = Math.max(from, leftSeq ?? lastSeq);
  const rows = sql<LogRow>(
    `SELECT seq, id, sender, device, kind, payload, metadata FROM secure_log
     WHERE room = @room AND seq > @from AND seq <= @end AND (device <> @device OR comes_back = 1)
     AND (kind <> 'welcome' OR EXISTS (SELECT 1 FROM json_each(recipients) WHERE value = @device))
     ORDER BY seq`,
  ).iterate({ room, from, end, device });
  const items: object[] = [];
  let through = end;
  let size = 0;
  for (const { payload, ...item } of rows) {
    size += (payload.length * 4) / 3 + (item.metadata?.length ?? 0);
    // The first item goes out whatever its size, or a long one would block the stream for good.
    // The page ends right before the row that didn't fit, and so covers hidden rows in between.
    if (items.length === MOST_ITEMS || (items.length > 0 && size > LONGEST_PAYLOAD)) {
      through = item.seq - 1;
      break;
    }
    items.push({ ...item, payload: payload.toString('base64') });
  }
  // Whoever was away for too long has missed something.
  const { count } = sql<{ count: number }>(
    'SELECT COUNT(*) AS count FROM secure_log WHERE room = ? AND seq > ? AND seq <= ?',
  ).get(room, from, through)!;
  // Numbers are given without gaps, so behind 10 and through 15 there must be 5 rows, including
  // those hidden from this device. Fewer means that some were dropped. `through` then repeats
  // `after`, so that nothing counts as read.
  if (count < through - from) return { items: [], head, through: after, hasMore: false, resyncRequired: true };
  return { items, head, through, hasMore: through < end, resyncRequired: false };
}

/** Drops what all have who belong to the room. Where that is a lot, the rest goes with the next ones. */
export function acknowledge(server: Server, room: string, device: string, seq: number): void {
  const { sql } = server;
  const { lastSeq } = findRoom(server, room) ?? notInRoom();
  requireStay(server, room, device);
  if (seq > lastSeq) throw invalid();
  sql('UPDATE secure_stays SET acked_seq = max(acked_seq, ?) WHERE room = ? AND device = ?').run(seq, room, device);
  // The slowest reader decides: with 12 and 9 acknowledged, rows up to 9 go. A removed device
  // counts until it has acknowledged its `left_seq`. If nobody counts, the minimum is null and
  // nothing is deleted.
  sql(
    `DELETE FROM secure_log WHERE room = @room AND seq <= (
       SELECT MIN(acked_seq) FROM secure_stays WHERE room = @room AND acked_seq < coalesce(left_seq, ${Number.MAX_SAFE_INTEGER})
     ) ORDER BY seq LIMIT ${MOST_DROPPED}`,
  ).run({ room });
}
