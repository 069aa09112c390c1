/*
 * Stores an incoming item as sealed blobs and lists it in a sealed index, under a token computed
 * from its content. A call to retain checks the item and its file, works out whether anything is
 * missing, then lets keepListed reserve a row, write the payload and parts, and mark the row
 * ready. Since the same input gives the same token, a repeat meets its earlier row and blobs and
 * completes them. The parsers serve both new input and stored records, and throw one and the same
 * message on bad data.
 */
import {
  areDistinct,
  isExactRecord,
  isHex,
  isIntegerWithin,
  isOneOf,
  isRecord,
  type UnknownRecord,
} from '@/basics/record-checks';
import { digestFile, encodeUtf8 } from '@/core/crypto/codecs';
import { secureCanonical } from '../records/canonical-json';
import { type ListedRow, type RecordList, readRecordList } from '../records/record-list';
import { deviceRecords } from './device-records';
import { keepListed, type ListRules, readList } from './listed-records';
import { isSameRecord, ProfileRecords, type RecordSources, recordDigest } from './profile-records';

/** The chat that an item was meant for. */
export type LegacyRecoveryScope =
  | { readonly kind: 'peer'; readonly peer: string; readonly epoch?: string }
  | { readonly kind: 'group'; readonly groupId: string; readonly epoch: string };

/** A sealed part of an item's file, as it came. */
export type LegacyRecoveryPart = { readonly index: number; readonly nonce: string; readonly ciphertext: string };

/**
 * What the payload blob holds. The file's parts are separate blobs, tied to this record by their
 * digests.
 */
export type LegacyRecoveryBody = {
  readonly v: 3;
  readonly owner: string;
  readonly scope: LegacyRecoveryScope;
  readonly lane: Lane;
  /** The item as it arrived. */
  readonly raw: UnknownRecord;
  /**
   * How many parts the file should have, which may be more than are held; 0 when the caller passed
   * no file.
   */
  readonly parts: number;
  readonly partDigests: readonly { readonly index: number; readonly digest: string }[];
  /** Nothing of the item is missing. */
  readonly complete: boolean;
};

/**
 * `ready` tells that the blobs were written, `complete` that the item itself lacks nothing. A
 * ready row can therefore be incomplete.
 */
export type LegacyRecoveryRow = ListedRow & {
  readonly token: string;
  readonly digest: string;
  readonly parts: number;
  readonly complete: boolean;
};

export type LegacyRecoveryIndex = RecordList<LegacyRecoveryRow>;

/** What the caller holds of an item's file. */
export type LegacyRecoveryFile = {
  readonly parts: number;
  /**
   * The caller's claim. It is necessary but not enough: isWhole also looks at the boxes and the
   * item.
   */
  readonly complete: boolean;
  readonly boxes: readonly LegacyRecoveryPart[];
};

export type LegacySecureRecovery = {
  /** Keeps an item; a repeat finishes what was interrupted. A failure means: it isn't safe here, so leave it where it is. */
  retain(
    owner: string,
    scope: LegacyRecoveryScope,
    lane: Lane,
    raw: object,
    file?: LegacyRecoveryFile,
  ): Promise<{ complete: boolean }>;
  /** How many items are kept whole. */
  count(owner: string): Promise<number>;
};

/**
 * Derived from the array that the parser checks against, so the type and the runtime check can't
 * drift apart.
 */
type Lane = (typeof LANES)[number];

const LANES = ['live', 'archive'] as const;
const MOST_PARTS = 80;
const LONGEST_RAW = 8_388_608;
/**
 * Counted in hex digits, so a part is at most 750,000 bytes.
 */
const LONGEST_PART = 1_500_000;
/**
 * Goes in front of what is hashed for a token. With another text here, a repeated item would get a
 * new token and be stored a second time.
 */
const TOKEN_DOMAIN = 'Rivu untrusted legacy inbox v3\0';
const REFUSED = 'Не удалось сохранить старое входящее сообщение. Исходная очередь не подтверждена.';
/**
 * There is no text for changed keys, so ProfileRecords falls back to this one for them too.
 */
const CHANGED = { profile: REFUSED };

/**
 * The parser below reads these rules in turn. That works because it is a hoisted function and
 * looks at them when called, not while this object is built.
 */
const rules: ListRules<LegacyRecoveryRow> = {
  parse: parseLegacyRecoveryIndex,
  nameOf: row => row.token,
  compare(listed, row) {
    // The listed row may be ready by now while the new one is not, so that flag is levelled first.
    // The digest, size, parts and completeness must all agree.
    if (!isSameRecord({ ...listed, ready: false }, row)) throw refused();
  },
  mostRows: 1000,
  mostBytes: 33_554_432,
  full: 'Архив проверки старых сообщений заполнен. Исходная очередь не подтверждена.',
  lost: REFUSED,
};

export const legacyRecoveryPrefix = (owner: string) => `roda.legacy-inbox-review.v3:${owner}`;

/**
 * What still comes in the ordinary way for a chat that has become a secure one. It must not get into the chat, nor be
 * lost: each item is kept as it came, until somebody can examine it.
 */
export function createLegacySecureRecovery(sources: RecordSources): LegacySecureRecovery {
  return {
    async retain(owner, scope, lane, raw, file) {
      const records = await ProfileRecords.open(owner, sources, CHANGED);
      const boxes = parseFile(file);
      // Done before anything is hashed or sealed, so a file that contradicts its item leaves no
      // trace in the stores.
      checkFileOf(raw as UnknownRecord, file);
      // These digests go into the token in the order of the boxes, so a repeat must pass its boxes
      // in the same order to be recognised.
      const partDigests = await Promise.all(
        boxes.map(async box => ({ index: box.index, digest: await recordDigest(box) })),
      );
      const complete = isWhole(raw as UnknownRecord, file);
      const parts = file?.parts ?? 0;
      // Checks the new body by the same rules as a stored one, before a row is reserved. It also
      // gives the scope in the normal form that the token uses.
      const body = parseLegacyRecoveryBody({ v: 3, owner, scope, lane, raw, parts, partDigests, complete }, owner);
      // Completeness and the part digests belong to the identity. An item kept with one part of
      // two and later with both gets two tokens, and the first copy stays. The owner isn't in
      // here, as the keys carry it.
      const identity = secureCanonical([body.scope, lane, raw, parts, partDigests, complete]);
      const token = await digestFile(encodeUtf8(TOKEN_DOMAIN + identity));
      const prefix = legacyRecoveryPrefix(owner);
      // Sealed ahead of the listing because the row must state the total size when it is reserved.
      const kept = [
        { key: `${prefix}:payload:${token}`, value: body },
        ...boxes.map(box => ({ key: `${prefix}:part:${token}:${box.index}`, value: box })),
      ].map(record => ({ ...record, sealed: records.seal(record.value) }));
      const bytes = kept.reduce((sum, { sealed }) => sum + sealed.length, 0);
      // The body contains the part digests, so its digest covers the parts as well.
      const row = { token, digest: await recordDigest(body), bytes, parts, complete };
      // A full archive fails here at the reservation, before the callback writes any blob.
      await keepListed(records, `${prefix}:index`, rules, row, async () => {
        for (const { key, value, sealed } of kept) {
          const { held } = await records.keep(key, sealed);
          // After an interruption the blob may be one sealed earlier, so the opened values are
          // compared and not the sealed texts.
          if (!isSameRecord(held, value)) throw refused();
        }
        return bytes;
      });
      return { complete };
    },

    async count(owner) {
      const records = await ProfileRecords.open(owner, sources, CHANGED);
      const key = `${legacyRecoveryPrefix(owner)}:index`;
      // Rows that are reserved but not ready are left out; without an index the list is empty and
      // the result 0.
      return records.read(key, held => readList(held, rules).rows.filter(({ ready }) => ready).length);
    },
  };
}

function parseFile(file: LegacyRecoveryFile | undefined): LegacyRecoveryPart[] {
  if (!file) return [];
  const { parts, complete, boxes } = file;
  // Fewer boxes than parts is allowed and makes the item incomplete. Only the upper end of an
  // index is checked here; a negative or fractional one fails later, when the body is parsed.
  if (
    !isIntegerWithin(parts, 0, MOST_PARTS) ||
    typeof complete !== 'boolean' ||
    boxes.length > parts ||
    !areDistinct(boxes.map(({ index }) => index)) ||
    boxes.some(({ index }) => index >= parts)
  ) {
    throw refused();
  }
  return boxes.map(box => parseLegacyRecoveryPart(box, box.index));
}

/**
 * An item that names a file must give 1 to 80 parts, and the caller's number must agree: 3 against
 * 2 is refused. Holding no file at all passes and counts as incomplete.
 */
function checkFileOf({ file }: UnknownRecord, held: LegacyRecoveryFile | undefined): void {
  if (!file) return;
  const parts = isRecord(file) ? file.parts : undefined;
  if (!isIntegerWithin(parts, 1, MOST_PARTS) || (held && held.parts !== parts)) throw refused();
}

/**
 * Two boxes of two parts are whole unless the item says its file is pending. With 0 parts a
 * message is whole, but an attachment isn't, since its file must be somewhere.
 */
function isWhole({ file, kind }: UnknownRecord, held: LegacyRecoveryFile | undefined): boolean {
  if (!held?.complete || held.boxes.length !== held.parts) return false;
  const isPending = isRecord(file) && file.pending === true;
  return !isPending && (held.parts > 0 || kind !== 'attachment');
}

export function parseLegacyRecoveryScope(value: unknown): LegacyRecoveryScope {
  if (isExactRecord(value, ['kind', 'peer'], ['epoch']) && value.kind === 'peer' && isHex(value.peer, 64)) {
    const { peer, epoch } = value;
    // The member is left off rather than set to undefined, so a peer without an epoch has one form
    // in the token.
    if (epoch === undefined) return { kind: 'peer', peer };
    if (isHex(epoch, 32)) return { kind: 'peer', peer, epoch };
  }
  if (isExactRecord(value, ['kind', 'groupId', 'epoch']) && value.kind === 'group') {
    const { groupId, epoch } = value;
    if (isHex(groupId, 32) && isHex(epoch, 32)) return { kind: 'group', groupId, epoch };
  }
  throw refused();
}

/**
 * `index` is the place where the part is expected; a record that names another place is refused.
 */
export function parseLegacyRecoveryPart(value: unknown, index: number): LegacyRecoveryPart {
  if (!isExactRecord(value, ['index', 'nonce', 'ciphertext']) || value.index !== index) throw refused();
  const { nonce, ciphertext } = value;
  // Anything but a string gets length 0 and fails the minimum of 32. The length must also be even,
  // as two hex digits make a byte.
  const length = typeof ciphertext === 'string' ? ciphertext.length : 0;
  if (!isHex(nonce, 48) || !isIntegerWithin(length, 32, LONGEST_PART) || length % 2 || !isHex(ciphertext, length)) {
    throw refused();
  }
  return { index, nonce, ciphertext };
}

export function parseLegacyRecoveryBody(value: unknown, owner: string): LegacyRecoveryBody {
  const members = ['v', 'owner', 'scope', 'lane', 'raw', 'parts', 'partDigests', 'complete'];
  if (!isExactRecord(value, members)) throw refused();
  const { v, scope, lane, raw, parts, partDigests, complete } = value;
  // A complete body has as many digests as parts, all distinct and in range, so each index occurs
  // exactly once: with 2 parts, 0 and 1. An incomplete body may have gaps. The owner must match,
  // so a body of another profile is refused.
  if (
    v !== 3 ||
    value.owner !== owner ||
    !isOneOf(lane, LANES) ||
    !isRecord(raw) ||
    secureCanonical(raw).length > LONGEST_RAW ||
    !isIntegerWithin(parts, 0, MOST_PARTS) ||
    typeof complete !== 'boolean' ||
    !Array.isArray(partDigests) ||
    partDigests.length > parts ||
    (complete && partDigests.length !== parts) ||
    !partDigests.every(
      part =>
        isExactRecord(part, ['index', 'digest']) && isIntegerWithin(part.index, 0, parts - 1) && isHex(part.digest, 64),
    ) ||
    !areDistinct(partDigests.map(({ index }) => index))
  ) {
    throw refused();
  }
  return { v, owner, scope: parseLegacyRecoveryScope(scope), lane, raw, parts, partDigests, complete };
}

/**
 * An index that breaks its limits or has a malformed row is refused whole, so no update is built
 * on damaged data.
 */
export function parseLegacyRecoveryIndex(value: unknown): LegacyRecoveryIndex {
  const index = readRecordList(value, rules, isRow);
  if (!index) throw refused();
  return index;
}

function isRow(value: unknown): value is LegacyRecoveryRow {
  return (
    isExactRecord(value, ['token', 'digest', 'bytes', 'parts', 'complete', 'ready']) &&
    isHex(value.token, 64) &&
    isHex(value.digest, 64) &&
    isIntegerWithin(value.bytes, 1) &&
    isIntegerWithin(value.parts, 0, MOST_PARTS) &&
    typeof value.complete === 'boolean' &&
    typeof value.ready === 'boolean'
  );
}

function refused(): Error {
  return new Error(REFUSED);
}

/** Those of the app, for whatever profile is open. */
export const { retain: retainLegacySecureMessage, count: legacySecureRecoveryCount } = createLegacySecureRecovery(
  deviceRecords(REFUSED),
);
