/*
 * Parses the records around messages that were given up or replaced: attempts, grants, receipts,
 * guards, archive entries and the archive's index. Tables of hex lengths drive the first pass,
 * which fixes the member names and hex forms. Each parser then checks the rest and the ties
 * between members, and larger records call the parsers of the ones they contain. A refusal throws
 * and never yields a partial record. The parsers share only constants, so they can be called in
 * any order.
 */
import {
  isExactRecord,
  isHex,
  isIntegerWithin,
  isOneOf,
  isTextWithin,
  type UnknownRecord,
} from '@/basics/record-checks';
import type {
  SecureAttempt,
  SecureInvitationGrant,
  SecureInvitationReplacement,
  SecureOriginalSend,
  SecureRecoveryArchiveRecord,
  SecureRecoveryGuard,
  SecureRecoveryReceipt,
} from '@/native/secure-engine/records';
import { replacementBytes } from '@/native/secure-engine/signed-bytes';
import { parseSecurePolicy } from '../trust/policy';
import { type ListedRow, type ListLimits, type RecordList, readRecordList } from './record-list';
import { invalidRecovery, strictSecureWire } from './wire';

type RecoveryRow = ListedRow & {
  /** The engine's instance and the record's id. */
  readonly id: string;
  readonly digest: string;
};

/** What the archive of given up messages holds. */
export type SecureProtocolRecoveryIndex = RecordList<RecoveryRow>;

export const LARGEST_RECOVERY_RECORD = 6_291_456;
/**
 * Both limits hold at once. Ten records of the largest size take 62,914,560 bytes and fit, an
 * eleventh would pass the byte limit long before the row limit.
 */
export const protocolRecoveryLimits: ListLimits<RecoveryRow> = {
  nameOf: row => row.id,
  mostRows: 1000,
  mostBytes: 67_108_864,
};

const LONGEST_PAYLOAD = 1_048_576;
const LONGEST_METADATA = 131_072;
const KINDS = ['application', 'commit', 'welcome'];

/** Members that are hex texts, by their lengths. */
type HexMembers = { readonly [name: string]: number };

/**
 * A name in such a table is both allowed and required by `recordOf`, so adding one here makes
 * records without it fail.
 */
const REPLACEMENT: HexMembers = {
  conversation: 64,
  account: 64,
  device: 32,
  id: 32,
  oldAnchor: 128,
  oldWireId: 32,
  oldWireDigest: 64,
  policyDigest: 64,
  signature: 128,
};
const GRANT: HexMembers = { room: 64, operation: 32, grant: 64, oldAnchor: 128, policyDigest: 64 };
const RECEIPT: HexMembers = {
  owner: 64,
  instance: 32,
  operation: 32,
  room: 64,
  device: 32,
  oldQueueId: 32,
  oldWireId: 32,
  oldWireDigest: 64,
  policyDigest: 64,
};
/**
 * This table and the next serve two ways: with `hasHex` their members must all be sound, and with
 * `lacks` all must be absent.
 */
const SUCCESSOR: HexMembers = { newQueueId: 32, newWireId: 32, newWireDigest: 64 };
const ANCHORS: HexMembers = { previousAnchor: 128, newAnchor: 128 };
const GUARD: HexMembers = { operation: 32, oldQueueId: 32, oldWireDigest: 64, policyDigest: 64 };

function demand(isSound: boolean): asserts isSound {
  if (!isSound) throw invalidRecovery();
}

/** A record with exactly these members, the hex ones sound. */
function recordOf(
  value: unknown,
  hex: HexMembers,
  others: readonly string[],
  optional: readonly string[] = [],
): UnknownRecord {
  // The names are checked first, which also proves that there is an object for `hasHex` to read
  // from.
  demand(isExactRecord(value, [...Object.keys(hex), ...others], optional) && hasHex(value, hex));
  return value;
}

function hasHex(value: UnknownRecord, members: HexMembers): boolean {
  return Object.entries(members).every(([name, length]) => isHex(value[name], length));
}

/**
 * A member that is present but undefined counts as lacking.
 */
function lacks(value: UnknownRecord, names: readonly string[]): boolean {
  return names.every(name => value[name] === undefined);
}

/** As the wire has it: identifiers of zeros only pass here. */
export function parseSecureAttempt(value: unknown): SecureAttempt {
  const { generation, id, replaces } = recordOf(value, { id: 32, replaces: 128 }, ['generation']);
  demand(isIntegerWithin(generation, 1));
  return { generation, id, replaces } as SecureAttempt;
}

export function parseSecureOriginalSend(value: unknown): SecureOriginalSend {
  const { op, conversation, id, payload, notify } = recordOf(value, { conversation: 64, id: 32 }, [
    'op',
    'payload',
    'notify',
  ]);
  demand(op === 'send' && isTextWithin(payload, 1, LONGEST_PAYLOAD) && typeof notify === 'boolean');
  // Called for its refusal only: the decoded bytes are dropped and the text is kept.
  strictSecureWire(payload);
  return { op, conversation, id, payload, notify } as SecureOriginalSend;
}

export function parseSecureInvitationReplacement(value: unknown): SecureInvitationReplacement {
  const replacement = recordOf(value, REPLACEMENT, ['v', 'attempt']);
  const attempt = parseSecureAttempt(replacement.attempt);
  // The attempt must replace the very anchor that the record names as old. Each may be well formed
  // alone and still not belong together.
  demand(replacement.v === 3 && attempt.replaces === replacement.oldAnchor);
  return { ...replacement, attempt } as SecureInvitationReplacement;
}

/** What its signature covers. */
export function secureInvitationReplacementBytes(replacement: unknown): Uint8Array {
  // Parsed first, so a malformed record fails before any bytes are made of it.
  return replacementBytes(parseSecureInvitationReplacement(replacement));
}

export function parseSecureInvitationGrant(value: unknown): SecureInvitationGrant {
  const grant = recordOf(value, GRANT, ['ok', 'attempt', 'duplicate']);
  const attempt = parseSecureAttempt(grant.attempt);
  demand(grant.ok === true && typeof grant.duplicate === 'boolean' && attempt.replaces === grant.oldAnchor);
  return { ...grant, attempt } as SecureInvitationGrant;
}

/** Of `owner`, when one is given. */
export function parseSecureRecoveryReceipt(value: unknown, owner?: string): SecureRecoveryReceipt {
  // The optional names are only permitted here. Which of them must be present or absent follows
  // below from the kind and the disposition.
  const receipt = recordOf(
    value,
    RECEIPT,
    ['v', 'kind', 'oldEpoch', 'epoch', 'disposition'],
    ['logicalId', 'attempt', ...Object.keys(SUCCESSOR), ...Object.keys(ANCHORS)],
  );
  const { kind, disposition } = receipt;
  const isSuperseded = disposition === 'superseded';
  // A superseded message needs all three members of its successor, and a retired one may have none
  // of them.
  demand(
    receipt.v === 3 &&
      isOneOf(kind, KINDS) &&
      (owner === undefined || receipt.owner === owner) &&
      isIntegerWithin(receipt.oldEpoch, 1) &&
      isIntegerWithin(receipt.epoch, 1) &&
      (isSuperseded || disposition === 'retired') &&
      (isSuperseded ? hasHex(receipt, SUCCESSOR) : lacks(receipt, Object.keys(SUCCESSOR))),
  );
  // Takes application messages of either disposition and anything retired. For example, a retired
  // commit passes here without a logical id, attempt or anchors. What remains is superseded and
  // must be a welcome, so a superseded commit fails at the check below.
  if (kind === 'application' || !isSuperseded) {
    demand(kind === 'application' ? isHex(receipt.logicalId, 32) : lacks(receipt, ['logicalId']));
    demand(lacks(receipt, ['attempt', ...Object.keys(ANCHORS)]));
    return receipt as SecureRecoveryReceipt;
  }
  demand(kind === 'welcome' && lacks(receipt, ['logicalId']) && hasHex(receipt, ANCHORS));
  return { ...receipt, attempt: parseSecureAttempt(receipt.attempt) } as SecureRecoveryReceipt;
}

export function parseSecureRecoveryGuard(value: unknown): SecureRecoveryGuard {
  const guard = recordOf(value, GUARD, ['v', 'kind', 'epoch'], ['grant', 'trust', 'approvedPolicy']);
  demand(guard.v === 3 && isOneOf(guard.kind, KINDS) && isIntegerWithin(guard.epoch, 1));
  // A grant or trust belongs to a welcome alone, while an approved policy may stand with any of
  // the kinds.
  demand(guard.kind === 'welcome' || lacks(guard, ['grant', 'trust']));
  if (guard.trust !== undefined) {
    const { v, verification, challenges } = recordOf(
      guard.trust,
      {},
      [
        'v',
        'contextKey',
        'room',
        'anchorKind',
        'anchorDigest',
        'creatorDevice',
        'creatorSignatureKey',
        'verification',
        'challenges',
      ],
      ['previousAnchorDigest'],
    );
    // The only trust accepted is one verified by fingerprint with an empty list of challenges.
    demand(v === 3 && verification === 'fingerprint' && Array.isArray(challenges) && challenges.length === 0);
  }
  if (guard.approvedPolicy !== undefined) parseSecurePolicy(guard.approvedPolicy);
  // Without a grant this is false, and spreading false adds nothing, so the member isn't made up.
  const grant = guard.grant !== undefined && { grant: parseSecureInvitationGrant(guard.grant) };
  return { ...guard, ...grant } as SecureRecoveryGuard;
}

/** What the engine hands out of a message that it has given up or replaced. */
export function parseSecureRecoveryArchiveRecord(value: unknown, owner?: string): SecureRecoveryArchiveRecord {
  const record = recordOf(value, { id: 32 }, ['v', 'receipt', 'wire'], ['originalSend']);
  demand(record.v === 3);
  const receipt = parseSecureRecoveryReceipt(record.receipt, owner);
  const wire = recordOf(
    record.wire,
    {},
    ['id', 'conversation', 'epoch', 'wire', 'kind', 'recipients'],
    ['logicalId', 'attempt', 'metadata', 'nextPolicy'],
  );
  const { logicalId, attempt, metadata, recipients } = wire;
  // Ties the wire to its receipt, so that an archive entry can't pair one message with another's
  // receipt. An application message without a logical id goes by its wire id: the receipt's
  // logical id must then equal `wire.id`.
  demand(
    record.id === receipt.operation &&
      wire.id === receipt.oldWireId &&
      wire.conversation === receipt.room &&
      wire.epoch === receipt.oldEpoch &&
      wire.kind === receipt.kind &&
      Array.isArray(recipients) &&
      (metadata === undefined || isTextWithin(metadata, 1, LONGEST_METADATA)) &&
      (logicalId === undefined || isHex(logicalId, 32)) &&
      (attempt === undefined || isHex(attempt, 32)) &&
      (wire.kind !== 'application' || (logicalId ?? wire.id) === receipt.logicalId),
  );
  // Safe to loop only after the check above has shown an array. An empty one passes.
  for (const recipient of recipients) recordOf(recipient, { account: 64, device: 32 }, []);
  strictSecureWire(wire.wire);
  if (metadata !== undefined) strictSecureWire(metadata);
  if (wire.kind === 'commit') parseSecurePolicy(wire.nextPolicy);
  else demand(wire.nextPolicy === undefined);
  // Only an application message has an original send, and it must name the same room and logical
  // id as the receipt.
  if (record.originalSend !== undefined) {
    const { conversation, id } = parseSecureOriginalSend(record.originalSend);
    demand(receipt.kind === 'application' && conversation === receipt.room && id === receipt.logicalId);
  }
  return { ...record, receipt } as SecureRecoveryArchiveRecord;
}

/**
 * `readRecordList` answers a broken list with undefined, which becomes the same error here as for
 * the other records.
 */
export function parseSecureProtocolRecoveryIndex(value: unknown): SecureProtocolRecoveryIndex {
  const index = readRecordList(value, protocolRecoveryLimits, isRecoveryRow);
  demand(index !== undefined);
  return index;
}

/**
 * Looks at one row alone. Distinct ids and the totals are left to `readRecordList`, which calls
 * this first and so adds up only sizes known to be integers.
 */
function isRecoveryRow(row: unknown): row is RecoveryRow {
  return (
    isExactRecord(row, ['id', 'digest', 'bytes', 'ready']) &&
    typeof row.id === 'string' &&
    /^[0-9a-f]{32}:[0-9a-f]{32}$/.test(row.id) &&
    isHex(row.digest, 64) &&
    isIntegerWithin(row.bytes, 1, LARGEST_RECOVERY_RECORD) &&
    typeof row.ready === 'boolean'
  );
}

/** Where the archive stands: `:index` and `:record:` with a row's id follow. */
export function secureProtocolRecoveryPrefix(owner: string): string {
  return `roda.secure-protocol-recovery.v3:${owner}`;
}
