/*
 * Checks what the archive of staged messages reads back: unknown values become typed indexes,
 * receipts and records, or fail with one and the same error. An index lists rows that describe
 * records without holding them, and a receipt is matched by token, room and digest. The index
 * parser looks at its own members, then at the rows, then at the limits that the rows share.
 * Records are rebuilt member by member, down to the sender inside a relay entry.
 */
import { areDistinct, isExactRecord, isIdentifier, isIntegerWithin, isOneOf, isRecord } from '@/basics/record-checks';
import { base64Size, decodeBase64, decodeUtf8 } from '@/core/crypto/codecs';
import type { SecureRelayEntry } from '@/native/secure-engine/records';
import { hasRoom } from '@/secure/protocol/records/record-list';

/** A message, or the news that an own one has reached the relay. */
export type StagedRecord =
  | { readonly kind: 'message'; readonly entry: SecureRelayEntry }
  | { readonly kind: 'published'; readonly room: string; readonly id: string; readonly seq: number };

export type StagedArchiveRow = {
  readonly token: string;
  readonly room: string;
  readonly kind: StagedRecord['kind'];
  readonly id: string;
  readonly sender: string;
  readonly digest: string;
  readonly bytes: number;
  readonly order: number;
  readonly ready: boolean;
  readonly published: boolean;
  /** A letter, which stays when its chat is cleared. Rows of an earlier version don't say. */
  readonly preserve?: boolean;
};

export type StagedArchiveIndex = {
  readonly v: 3;
  /** The last number that a row got. */
  readonly next: number;
  /** How many rows there have ever been. */
  readonly totalSeen: number;
  readonly rows: readonly StagedArchiveRow[];
};

/** What was taken in is noted for good, and never staged again. */
export type StagedReceipt = {
  readonly v: 3;
  readonly token: string;
  readonly room: string;
  readonly digest: string;
};

/**
 * Compared with `totalSeen`, not with the rows at hand, so removing rows makes no room under this
 * limit: 100,000 still passes, 100,001 doesn't.
 */
const MOST_SEEN = 100_000;
const MOST_OF_ROOM = 100;
const LONGEST_RECORD = 3_145_728;
/**
 * Counts base64 characters, not bytes: 1,048,576 of them decode to at most 786,432 bytes.
 */
const LONGEST_PAYLOAD = 1_048_576;
const LIMITS = { mostRows: 1000, mostBytes: 33_554_432 };

function damagedArchive(): Error {
  return new Error('Повреждён архив отложенных защищённых сообщений.');
}

export function demandStaged(isSound: boolean): asserts isSound {
  if (!isSound) throw damagedArchive();
}

/** Whether the archive can hold these rows. */
export function isWithinLimits({ next, totalSeen, rows }: StagedArchiveIndex): boolean {
  const ofRooms = new Map<string, number>();
  // Counted per room as well as in all, so 101 rows of one room are too many even though 1000 rows
  // may be held.
  for (const { room } of rows) ofRooms.set(room, (ofRooms.get(room) ?? 0) + 1);
  return (
    Number.isSafeInteger(next) &&
    totalSeen <= MOST_SEEN &&
    hasRoom(rows, LIMITS) &&
    [...ofRooms.values()].every(count => count <= MOST_OF_ROOM)
  );
}

export function parseStagedIndex(value: unknown): StagedArchiveIndex {
  // No stored value means an empty archive. `next` starts at 0, and a row's order is at least 1.
  if (value === undefined) return { v: 3, next: 0, totalSeen: 0, rows: [] };
  demandStaged(isExactRecord(value, ['v', 'next', 'totalSeen', 'rows']) && value.v === 3 && Array.isArray(value.rows));
  const { next, totalSeen, rows } = value;
  // Three rows with a `totalSeen` of 2 are damage, since the rows at hand are among those ever
  // seen.
  demandStaged(isIntegerWithin(next, 0) && isIntegerWithin(totalSeen, rows.length));
  const index: StagedArchiveIndex = { v: 3, next, totalSeen, rows };
  // The order matters: `isRow` runs first, so the limits and the token comparison read members of
  // checked rows. A null among the rows then gives the archive's own error, not a TypeError.
  demandStaged(
    rows.every(row => isRow(row, next)) && isWithinLimits(index) && areDistinct(rows.map(({ token }) => token)),
  );
  return index;
}

/**
 * `next` bounds the order from above: with `next` at 5 a row numbered 6 fails, and with 0 no row
 * can pass. A missing `preserve` counts as false for the check but isn't added to the row.
 */
function isRow(row: unknown, next: number): boolean {
  const members = ['token', 'room', 'kind', 'id', 'sender', 'digest', 'bytes', 'order', 'ready', 'published'];
  return (
    isExactRecord(row, members, ['preserve']) &&
    [row.token, row.room, row.sender, row.digest].every(key => isIdentifier(key, 64)) &&
    isOneOf(row.kind, ['message', 'published']) &&
    isIdentifier(row.id, 32) &&
    isIntegerWithin(row.bytes, 0, LONGEST_RECORD) &&
    isIntegerWithin(row.order, 1, next) &&
    [row.ready, row.published, row.preserve ?? false].every(flag => typeof flag === 'boolean')
  );
}

/** False without a receipt. Fails when it is for something else. */
export function isReceiptFor(
  receipt: unknown,
  { token, room, digest }: Pick<StagedReceipt, 'token' | 'room' | 'digest'>,
): boolean {
  if (receipt === undefined) return false;
  const held = parseReceipt(receipt);
  demandStaged(held.token === token && held.room === room && held.digest === digest);
  return true;
}

export function parseReceipt(value: unknown): StagedReceipt {
  demandStaged(
    isExactRecord(value, ['v', 'token', 'room', 'digest']) &&
      value.v === 3 &&
      [value.token, value.room, value.digest].every(key => isIdentifier(key, 64)),
  );
  return value as StagedReceipt;
}

export function parseStagedRecord(value: unknown): StagedRecord {
  // A message with a missing or extra member doesn't match here, falls through to the check for
  // `published` and fails there because of its kind.
  if (isExactRecord(value, ['kind', 'entry']) && value.kind === 'message') {
    return { kind: 'message', entry: parseSecureRelayEntry(value.entry) };
  }
  demandStaged(
    isExactRecord(value, ['kind', 'room', 'id', 'seq']) &&
      value.kind === 'published' &&
      isIdentifier(value.room, 64) &&
      isIdentifier(value.id, 32) &&
      isIntegerWithin(value.seq, 1),
  );
  return { kind: 'published', room: value.room, id: value.id, seq: value.seq };
}

/** Whether the message was published may change while it waits: its row says so. */
export function parseSecureRelayEntry(value: unknown): SecureRelayEntry {
  // `published` may be there as true but is left out of the result, so entries that differ in that
  // alone come out alike.
  demandStaged(
    isExactRecord(value, ['queueId', 'id', 'message'], ['published']) &&
      isIdentifier(value.queueId, 32) &&
      isIdentifier(value.id, 32) &&
      isOneOf(value.published, [undefined, true]),
  );
  const { queueId, id, message } = value;
  demandStaged(
    isExactRecord(message, ['conversation', 'sender', 'payload', 'epoch'], ['recovered']) &&
      isIdentifier(message.conversation, 64) &&
      isIntegerWithin(message.epoch, 1) &&
      isOneOf(message.recovered, [undefined, true]) &&
      typeof message.payload === 'string' &&
      message.payload.length <= LONGEST_PAYLOAD &&
      base64Size(message.payload) !== undefined,
  );
  const { conversation, sender, payload, epoch, recovered } = message;
  demandStaged(
    isExactRecord(sender, ['account', 'device', 'signatureKey']) &&
      isIdentifier(sender.account, 64) &&
      isIdentifier(sender.device, 32) &&
      isIdentifier(sender.signatureKey, 64),
  );
  const { account, device, signatureKey } = sender;
  // A fresh object with the known members. Spreading undefined adds nothing, so `recovered` is
  // absent rather than undefined when it wasn't set.
  return {
    queueId,
    id,
    message: {
      conversation,
      sender: { account, device, signatureKey },
      payload,
      epoch,
      ...(recovered && { recovered }),
    },
  };
}

/** Whether the message brings a letter. */
export function isSocial({ message }: SecureRelayEntry): boolean {
  // A payload that can't be decoded or parsed is simply no letter, so the caller needn't check its
  // content first.
  try {
    const payload: unknown = JSON.parse(decodeUtf8(decodeBase64(message.payload)));
    return isRecord(payload) && payload.type === 'social';
  } catch {
    return false;
  }
}
