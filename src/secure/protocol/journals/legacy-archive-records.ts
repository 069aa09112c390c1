/*
 * Holds the shapes of the old-item archive's records and the checks that turn unknown values into
 * them. A stored value must have the exact members, and those that carry a version or an owner
 * must match these too; a failed check ends in the same archive error. The manifest parser runs
 * the descriptor parser first and then holds its part list against the count found there, while
 * the descriptor's own count must agree with its attachment. The index and the list of published
 * transfers are judged whole, so one bad row refuses the entire list.
 */
import {
  areDistinct,
  isExactRecord,
  isHex,
  isIntegerWithin,
  isOneOf,
  isRecord,
  isTextWithin,
  type UnknownRecord,
} from '@/basics/record-checks';
import { decodeBase64 } from '@/core/crypto/codecs';
import { type Attachment, parseAttachment } from '@/core/formats/attachment';
import { isCancelKey } from '../../lifecycle/cancellations';
import { secureCanonical } from '../records/canonical-json';
import { type ListedRow, type ListLimits, type RecordList, readRecordList } from '../records/record-list';

/** What an archived item was before. */
export type LegacyArchiveSource =
  | { readonly kind: 'peer'; readonly peer: string; readonly id: string; readonly epoch?: string }
  | {
      readonly kind: 'group';
      readonly groupId: string;
      readonly epoch: string;
      readonly sender: string;
      readonly id: string;
      readonly lane: 'live' | 'archive';
    }
  | { readonly kind: 'story'; readonly author: string; readonly id: string };

/** Where it waited: among the items to examine, on the server, or under the owner's `key` to be sent. */
export type LegacyArchiveLink =
  | { readonly kind: 'message'; readonly token: string }
  | { readonly kind: 'story'; readonly author: string; readonly id: string }
  | { readonly kind: 'outgoing'; readonly key: string; readonly id: string };

/**
 * The item's token is the digest of this record, so a change in any member, even inside `raw`,
 * makes it another item with its own row and parts.
 */
export type LegacyArchiveDescriptor = {
  readonly v: 3;
  readonly owner: string;
  readonly source: LegacyArchiveSource;
  readonly link: LegacyArchiveLink;
  /** The item as it was held. */
  readonly raw: object;
  /** What was read from it. */
  readonly opened: object;
  readonly summary: { readonly type: string; readonly text: string; readonly time: number };
  /**
   * Zero without `meta`, otherwise the count that `meta` gives. The parser refuses a descriptor
   * where the two differ.
   */
  readonly parts: number;
  readonly meta?: Attachment;
};

/** A part of the file in base64. */
export type LegacyArchivePart = {
  readonly v: 3;
  readonly owner: string;
  /**
   * Together with `index` this ties the part to one place of one item, so a part read from under
   * another key doesn't pass.
   */
  readonly token: string;
  readonly index: number;
  readonly nonce: string;
  readonly ciphertext: string;
};

/** Pins all that belongs to an item. */
export type LegacyArchiveManifest = {
  readonly v: 3;
  readonly descriptor: LegacyArchiveDescriptor;
  /**
   * The position in the list must equal `index`, and `bytes` goes into the row's total when the
   * item is finished.
   */
  readonly parts: readonly { readonly index: number; readonly digest: string; readonly bytes: number }[];
  /**
   * Must equal the digest in the descriptor's `meta`, and must be absent when there is no `meta`.
   */
  readonly contentDigest?: string;
};

export type LegacyArchiveRow = ListedRow & {
  readonly token: string;
  /** Of the manifest, once there is one. */
  readonly digest: string;
  /**
   * Kept in the row so that discarding can go through the part keys without reading the
   * descriptor, which may be gone already.
   */
  readonly parts: number;
  /** The server was told that the item has come. */
  readonly acknowledged: boolean;
  /** It is no longer sent in the old way. */
  readonly cancelled: boolean;
};

export type LegacyArchiveIndex = RecordList<LegacyArchiveRow>;

/** A secure status that was published: its copy here goes when it ends. */
export type LegacyPublishedTransfer = {
  readonly token: string;
  readonly id: string;
  readonly expires: number;
  readonly parts: number;
  /** `retiring`: some of the copy may be gone already. */
  readonly phase: 'committed' | 'retiring';
};

/**
 * 128 MiB. It bounds the `bytes` of a single row and is also handed to the list as its
 * `mostBytes`.
 */
export const legacyArchiveLimit = 134_217_728;
const MOST_PARTS = 80;
/**
 * Compared with the length of the canonical text, so it counts characters and not encoded bytes.
 */
const LONGEST_DESCRIPTOR = 3_145_728;
const LONGEST_SEALED_PART = 3_145_728;
/**
 * Counts base64 characters: 786,432 of them decode to at most 589,824 bytes.
 */
const LONGEST_PART = 786_432;

export const archiveLimits: ListLimits<LegacyArchiveRow> = {
  nameOf: row => row.token,
  mostRows: 1000,
  mostBytes: legacyArchiveLimit,
};
export const MOST_PUBLISHED = 1000;

export const legacyArchivePrefix = (owner: string) => `roda.legacy-recovered.v3:${owner}`;

/**
 * Returns the error instead of throwing it, because one caller needs just its message. The text
 * tells the user that the source data was neither confirmed nor deleted, so it fits only where
 * nothing was let go.
 */
export function archiveFailure(): Error {
  return new Error('Старый архив неполон или изменился. Исходные данные не подтверждены и не удалены.');
}

/**
 * The `asserts` signature lets the compiler narrow the checked values after the call, which the
 * parsers below rely on.
 */
export function demandArchive(isSound: boolean): asserts isSound {
  if (!isSound) throw archiveFailure();
}

export function parseLegacyArchiveSource(value: unknown): LegacyArchiveSource {
  // All three kinds have an `id` of the same form, so it is checked once before they are told
  // apart.
  demandArchive(isRecord(value) && isHex(value.id, 32));
  const { id } = value;
  if (value.kind === 'peer' && isExactRecord(value, ['kind', 'peer', 'id'], ['epoch']) && isHex(value.peer, 64)) {
    const { peer, epoch } = value;
    if (epoch === undefined) return { kind: 'peer', peer, id };
    // A peer with a malformed `epoch` returns nothing here. It falls through to the last check,
    // which throws because its kind isn't `story`.
    if (isHex(epoch, 32)) return { kind: 'peer', peer, id, epoch };
  }
  if (value.kind === 'group' && isExactRecord(value, ['kind', 'groupId', 'epoch', 'sender', 'id', 'lane'])) {
    const { groupId, epoch, sender, lane } = value;
    if (isHex(groupId, 32) && isHex(epoch, 32) && isHex(sender, 64) && (lane === 'live' || lane === 'archive')) {
      return { kind: 'group', groupId, epoch, sender, id, lane };
    }
  }
  // The last kind left, so this check also refuses unknown kinds and the peers and groups that
  // failed above.
  demandArchive(value.kind === 'story' && isExactRecord(value, ['kind', 'author', 'id']) && isHex(value.author, 64));
  return { kind: 'story', author: value.author, id };
}

function isLink(link: unknown, owner: string): link is LegacyArchiveLink {
  if (!isRecord(link)) return false;
  // Has to come before the check of `id`, since a message link has none.
  if (link.kind === 'message') return isExactRecord(link, ['kind', 'token']) && isHex(link.token, 64);
  if (!isHex(link.id, 32)) return false;
  if (link.kind === 'story') return isExactRecord(link, ['kind', 'author', 'id']) && isHex(link.author, 64);
  // The key must belong to this owner, as cancelling later derives the cancel record's key from
  // it.
  return link.kind === 'outgoing' && isExactRecord(link, ['kind', 'key', 'id']) && isCancelKey(link.key, owner);
}

export function parseLegacyArchiveDescriptor(value: unknown, owner: string): LegacyArchiveDescriptor {
  const members = ['v', 'owner', 'source', 'link', 'raw', 'opened', 'summary', 'parts'];
  demandArchive(isExactRecord(value, members, ['meta']) && value.v === 3 && value.owner === owner);
  const { summary, parts, meta } = value;
  demandArchive(
    isLink(value.link, owner) &&
      isRecord(value.raw) &&
      isRecord(value.opened) &&
      isExactRecord(summary, ['type', 'text', 'time']) &&
      isTextWithin(summary.type, 0, 30) &&
      isTextWithin(summary.text, 0, 8192) &&
      isIntegerWithin(summary.time, 0) &&
      isIntegerWithin(parts, 0, MOST_PARTS) &&
      parts === partsOf(meta) &&
      secureCanonical(value).length <= LONGEST_DESCRIPTOR,
  );
  // Only `source` is replaced by its rebuilt form; the other members are passed on as they came.
  return { ...value, source: parseLegacyArchiveSource(value.source) } as LegacyArchiveDescriptor;
}

/**
 * Gives the count that `parts` must equal: 0 without an attachment, so a descriptor with `parts:
 * 1` and no `meta` is refused. Errors of the attachment parser become the archive's own.
 */
function partsOf(meta: unknown): number {
  if (meta === undefined) return 0;
  try {
    return parseAttachment(meta).parts;
  } catch {
    throw archiveFailure();
  }
}

/**
 * `owner`, `token` and `index` say where the part was looked up. A part 1 that turns up in the
 * place of part 0 is refused although it is well formed.
 */
export function parseLegacyArchivePart(value: unknown, owner: string, token: string, index: number): LegacyArchivePart {
  demandArchive(
    isExactRecord(value, ['v', 'owner', 'token', 'index', 'nonce', 'ciphertext']) &&
      value.v === 3 &&
      value.owner === owner &&
      value.token === token &&
      value.index === index &&
      isHex(value.nonce, 48) &&
      isTextWithin(value.ciphertext, 0, LONGEST_PART) &&
      isBase64(value.ciphertext),
  );
  return value as LegacyArchivePart;
}

/**
 * The answer depends on whether decoding throws; the length comparison holds for any decoded
 * result.
 */
function isBase64(text: string): boolean {
  try {
    return decodeBase64(text).length >= 0;
  } catch {
    return false;
  }
}

export function parseLegacyArchiveManifest(value: unknown, owner: string): LegacyArchiveManifest {
  demandArchive(isExactRecord(value, ['v', 'descriptor', 'parts'], ['contentDigest']) && value.v === 3);
  const descriptor = parseLegacyArchiveDescriptor(value.descriptor, owner);
  const { parts, contentDigest } = value;
  // Without an attachment the list is empty and both digests are undefined, so they still compare
  // as equal.
  demandArchive(
    Array.isArray(parts) &&
      parts.length === descriptor.parts &&
      parts.every(isManifestPart) &&
      contentDigest === descriptor.meta?.digest,
  );
  return { ...value, descriptor } as LegacyArchiveManifest;
}

/**
 * `index` is the position that `every` passes in: entries numbered 0, 1 pass, while 1, 0 or a gap
 * such as 0, 2 fail.
 */
function isManifestPart(part: unknown, index: number): boolean {
  return (
    isExactRecord(part, ['index', 'digest', 'bytes']) &&
    part.index === index &&
    isHex(part.digest, 64) &&
    isIntegerWithin(part.bytes, 1, LONGEST_SEALED_PART)
  );
}

export function parseLegacyArchiveIndex(value: unknown): LegacyArchiveIndex {
  const index = readRecordList(value, archiveLimits, isArchiveRow);
  demandArchive(index !== undefined);
  return index;
}

/**
 * The last condition forbids a row that is acknowledged or cancelled but not ready. Code that
 * takes `ready` back must therefore clear the other flag in the same change, as discarding does
 * with `cancelled`. Before an item is finished its `digest` holds the token, which satisfies the
 * hex check.
 */
function isArchiveRow(row: unknown): row is LegacyArchiveRow {
  return (
    isExactRecord(row, ['token', 'digest', 'bytes', 'parts', 'ready', 'acknowledged', 'cancelled']) &&
    isHex(row.token, 64) &&
    isHex(row.digest, 64) &&
    isIntegerWithin(row.bytes, 1, legacyArchiveLimit) &&
    isIntegerWithin(row.parts, 0, MOST_PARTS) &&
    [row.ready, row.acknowledged, row.cancelled].every(flag => typeof flag === 'boolean') &&
    (row.ready === true || !(row.acknowledged || row.cancelled))
  );
}

export function parseLegacyPublishedTransfers(value: unknown): RecordList<LegacyPublishedTransfer> {
  // A wrong envelope leaves `rows` undefined, which the array check on the next line refuses.
  const rows = isExactRecord(value, ['v', 'rows']) && value.v === 3 ? value.rows : undefined;
  demandArchive(Array.isArray(rows) && rows.length <= MOST_PUBLISHED && rows.every(isPublishedTransfer));
  // A token may occur once, so that a transfer can't be in two phases at the same time.
  demandArchive(areDistinct(rows.map(({ token }) => token)));
  return { v: 3, rows };
}

function isPublishedTransfer(row: unknown): row is LegacyPublishedTransfer {
  return (
    isExactRecord(row, ['token', 'id', 'expires', 'parts', 'phase']) &&
    isHex(row.token, 64) &&
    isHex(row.id, 32) &&
    isIntegerWithin(row.expires, 0) &&
    isIntegerWithin(row.parts, 0, MOST_PARTS) &&
    isOneOf(row.phase, ['committed', 'retiring'])
  );
}

/** Whether parts come and go in base64; those of messages are hex. */
export function hasBase64Parts({ source, opened }: LegacyArchiveDescriptor): boolean {
  // `opened` is known only as an object, so the flag counts only when it is exactly `true`; other
  // values leave the parts in hex.
  return source.kind === 'story' || (opened as UnknownRecord).localMedia === true;
}
