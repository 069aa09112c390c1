/*
 * Checks untyped values that describe a streamed video and gives them their types. Plans,
 * manifests and checkpoints are rebuilt with their members in a fixed order, while segments and
 * production results are returned as the same object once checked. An open manifest carries the
 * reserved limits, a final one the actual totals, and `isFinalOf` ties the two together. The
 * parsers throw on the first mismatch, the `is…` functions answer with a boolean, and no state is
 * kept between calls.
 */
import {
  isExactRecord,
  isIdentifier,
  isIntegerWithin,
  isOneOf,
  isRecord,
  isTextWithin,
  type UnknownRecord,
} from '@/basics/record-checks';
import { isSoundBox, type SealedBox } from '@/core/crypto/sealed-packets';
import { parseSecureChatCheckpoint, type SecureCheckpoint } from '@/core/formats/secure-checkpoint';
import {
  MEDIA_V2_MAX_SEGMENTS,
  MEDIA_V2_SOURCE_MAX_BYTES,
  MEDIA_V2_STORED_MAX_BYTES,
} from '@/model/messages/streaming-video-card';
import type {
  ProducedSegment,
  ProductionResult,
  ReceivedSegment,
  StreamedVideoPlan,
  VideoProfile,
} from '@/native/streaming-video';
import { MEDIA_V2_SEGMENT_CLEAR_MAX_BYTES, type MediaV2StatusReply } from '@/net/api/frames/media-v2-records';
import { MEDIA_V2_MIN_FRAGMENT_MS } from './limits';

/** What a transfer is bound to: the pairing of the two contacts, or the members of a secure chat. */
export type MediaV2Checkpoint = { protocol: 'pair-v2'; epoch: string } | ({ protocol: 'secure-v3' } & SecureCheckpoint);

export type MediaV2Plan = StreamedVideoPlan;

/**
 * `recipient` and `sender` are 64-character identifiers and `id` is a 32-character one, as
 * `isAddressed` demands.
 */
type Address = { v: 2; id: string; sender: string; recipient: string; kind: 'video'; checkpoint: MediaV2Checkpoint };

/** The video as it is described when its transfer starts. */
export type MediaV2OpenManifest = Address & MediaV2Plan;

/** The video as it became. `digest` is the SHA-256 of the whole file. */
export type MediaV2FinalManifest = Address & Omit<MediaV2Plan, 'reservedBytes' | 'maxSegments'> & ProductionResult;

/** `acknowledge` tells the producer that the server has the segment. */
export type MediaV2ProducedSegment = ProducedSegment & { acknowledge(): Promise<void> };
export type MediaV2ProductionResult = ProductionResult;
export type MediaV2ReceivedSegment = ReceivedSegment;

/**
 * A segment's wire size must exceed its clear size by exactly this much: 1000 clear bytes make
 * 1016 on the wire.
 */
const SEAL_BYTES = 16;
const LONGEST_HEADER = 80_000;
const PROFILES: readonly VideoProfile[] = ['480p', '720p', '1080p'];

/**
 * Serves both as the exact set of members that a plan may have and as the order in which they are
 * written out. Moving a key changes the text of every manifest built from it.
 */
const PLAN_KEYS = [
  'sourceBytes',
  'reservedBytes',
  'maxSegments',
  'name',
  'mime',
  'durationMs',
  'width',
  'height',
  'profile',
  'videoCodec',
  'audioCodec',
  'frameRate',
  'segmentDurationMs',
] as const;
const ADDRESS_KEYS = ['v', 'id', 'sender', 'recipient', 'kind', 'checkpoint'] as const;
const RESULT_KEYS = ['actualBytes', 'actualSegments', 'digest'] as const;
/** What the open and the final manifest must say alike, beside address and checkpoint. */
const SHARED_FACTS = PLAN_KEYS.filter(key => key !== 'reservedBytes' && key !== 'maxSegments');

const BROKEN_PLAN = 'Неверный план потокового видео.';
const BROKEN_CARD = 'Повреждёна карточка потокового видео.';
const BROKEN_FINAL = 'Повреждён итог потокового видео.';

/** An opaque handle or address that the native side has given out. */
export function isReference(value: unknown): value is string {
  // The pattern isn't anchored, so a NUL or line break is refused anywhere in the text.
  return isTextWithin(value, 1, 4096) && !/[\0\r\n]/.test(value);
}

/** A sealed header. */
export function isHeaderBox(value: unknown): value is SealedBox {
  return isExactRecord(value, ['nonce', 'ciphertext']) && isSoundBox(value, LONGEST_HEADER);
}

export function parseMediaV2ConversationCheckpoint(value: unknown): MediaV2Checkpoint {
  if (!isRecord(value) || typeof value.protocol !== 'string') {
    throw new Error('Повреждена привязка потокового видео к беседе.');
  }
  // The rest must hold exactly the members of its protocol, so fields of the other kind can't ride
  // along.
  const { protocol, ...binding } = value;
  if (protocol === 'pair-v2') {
    if (!isExactRecord(binding, ['epoch']) || !isIdentifier(binding.epoch, 32)) {
      throw new Error('Повреждена привязка потокового видео к контакту.');
    }
    return { protocol, epoch: binding.epoch };
  }
  if (protocol === 'secure-v3') {
    if (!isExactRecord(binding, ['room', 'device', 'epoch', 'policyDigest'])) {
      throw new Error('Повреждена привязка потокового видео к защищённой беседе.');
    }
    // `protocol` comes first, then the members in the order that the checkpoint's parser returns
    // them. `checkpointMatches` depends on that order being stable.
    return { protocol, ...parseSecureChatCheckpoint(binding) };
  }
  throw new Error('Неизвестный защищённый транспорт потокового видео.');
}

/** Both come from the parser, which gives equal bindings equal texts. */
export function checkpointMatches(one: MediaV2Checkpoint, other: MediaV2Checkpoint): boolean {
  // Member order counts here. Two objects with equal values that skipped the parser could be
  // reported as different.
  return JSON.stringify(one) === JSON.stringify(other);
}

export function parseMediaV2Plan(value: unknown): MediaV2Plan {
  // `hasSoundFacts` must pass first: it proves that both durations are numbers and that the
  // divisor below has its minimum.
  if (!isExactRecord(value, PLAN_KEYS) || !hasSoundFacts(value)) throw new Error(BROKEN_PLAN);
  const { reservedBytes, maxSegments, durationMs, segmentDurationMs } = value;
  // The added 1 is the init segment. A video of 10,000 ms in pieces of 500 ms needs 21 segments,
  // and one of 10,001 ms needs 22.
  if (
    !isIntegerWithin(reservedBytes, 1, MEDIA_V2_STORED_MAX_BYTES) ||
    !isIntegerWithin(maxSegments, 2, MEDIA_V2_MAX_SEGMENTS) ||
    1 + Math.ceil(durationMs / segmentDurationMs) > maxSegments
  ) {
    throw new Error(BROKEN_PLAN);
  }
  return pick<MediaV2Plan>(value, PLAN_KEYS);
}

export function parseMediaV2OpenManifest(value: unknown): MediaV2OpenManifest {
  if (!isExactRecord(value, [...ADDRESS_KEYS, ...PLAN_KEYS]) || !isAddressed(value)) throw new Error(BROKEN_CARD);
  const checkpoint = parseMediaV2ConversationCheckpoint(value.checkpoint);
  // The plan's parser refuses unknown members, so the address has to be left out. A bad plan
  // therefore throws the plan's message, not the card's.
  const plan = parseMediaV2Plan(pick(value, PLAN_KEYS));
  // The parsed checkpoint replaces the raw one that `pick` copied, yet keeps its place in the
  // order, since overwriting a member doesn't move it.
  return { ...pick<Address>(value, ADDRESS_KEYS), checkpoint, ...plan };
}

export function parseMediaV2FinalManifest(value: unknown): MediaV2FinalManifest {
  const keys = [...ADDRESS_KEYS, ...SHARED_FACTS, ...RESULT_KEYS];
  if (!isExactRecord(value, keys) || !isAddressed(value) || !hasSoundFacts(value) || !isResult(value)) {
    throw new Error(BROKEN_FINAL);
  }
  return {
    ...pick<MediaV2FinalManifest>(value, keys),
    checkpoint: parseMediaV2ConversationCheckpoint(value.checkpoint),
  };
}

/** Whether this is what became of the video that the open manifest describes. */
export function isFinalOf(final: MediaV2FinalManifest, open: MediaV2OpenManifest): boolean {
  // The shared facts are plain values, so `===` is enough, but checkpoints are objects and need
  // their own comparison. `v` and `kind` are left out because both parsers admit just one value
  // for them. Reaching a reserved limit exactly is allowed.
  return (
    (['id', 'sender', 'recipient', ...SHARED_FACTS] as const).every(key => final[key] === open[key]) &&
    checkpointMatches(final.checkpoint, open.checkpoint) &&
    final.actualBytes <= open.reservedBytes &&
    final.actualSegments <= open.maxSegments
  );
}

/** What the producer gave, when it is the segment that comes next. */
export function produced(value: unknown, expectedIndex: number): MediaV2ProducedSegment {
  // The given object itself is returned, not a copy, so `acknowledge` can still be called as its
  // method.
  if (
    !isExactRecord(value, [...SEGMENT_KEYS, 'sealedRef', 'acknowledge']) ||
    !isSegment(value, expectedIndex) ||
    !isReference(value.sealedRef) ||
    typeof value.acknowledge !== 'function'
  ) {
    throw new Error('Повреждён сегмент потокового видео.');
  }
  return value as unknown as MediaV2ProducedSegment;
}

/** The producer's last word must agree with all that it produced. */
export function productionFinal(value: unknown, segments: number, clearBytes: number): MediaV2ProductionResult {
  // `segments` and `clearBytes` are the caller's own totals. If it counted 3 segments and the
  // producer reports 4, this throws.
  if (
    !isExactRecord(value, RESULT_KEYS) ||
    !isResult(value) ||
    value.actualSegments !== segments ||
    value.actualBytes !== clearBytes
  ) {
    throw new Error('Неверный итог кодирования видео.');
  }
  return value as MediaV2ProductionResult;
}

/** What the receiver's device stored, when it is the segment of that index. */
export function stored(value: unknown, index: number, { maxSegments }: MediaV2OpenManifest): MediaV2ReceivedSegment {
  // The index needs its own range check because a caller may take it from the value itself, as
  // `restore` does in the reception. `isSegment` would then compare the number with itself.
  if (
    !isExactRecord(value, [...SEGMENT_KEYS, 'localRef']) ||
    !isIntegerWithin(index, 0, maxSegments - 1) ||
    !isSegment(value, index) ||
    !isReference(value.localRef)
  ) {
    throw new Error('Повреждён сегмент видео.');
  }
  return value as MediaV2ReceivedSegment;
}

export function statusMatches(status: MediaV2StatusReply, manifest: MediaV2OpenManifest): void {
  const { protocol, sourceBytes, reservedBytes, maxSegments, contiguousSegments, segmentCount } = status;
  // The counts must be ordered: contiguous segments within all segments, and those within the
  // manifest's limit.
  if (
    protocol !== 2 ||
    sourceBytes !== manifest.sourceBytes ||
    reservedBytes !== manifest.reservedBytes ||
    maxSegments !== manifest.maxSegments ||
    contiguousSegments > segmentCount ||
    segmentCount > maxSegments
  ) {
    throw new Error('Сервер вернул данные другого видео.');
  }
}

/**
 * Leaves `checkpoint` unchecked, so the manifest parsers must still pass it to its own parser.
 */
function isAddressed({ v, id, sender, recipient, kind }: UnknownRecord): boolean {
  return v === 2 && isIdentifier(id, 32) && isIdentifier(sender, 64) && isIdentifier(recipient, 64) && kind === 'video';
}

/** The facts of a plan that hold to the end. */
function hasSoundFacts(
  value: UnknownRecord,
): value is UnknownRecord & { durationMs: number; segmentDurationMs: number } {
  return (
    isIntegerWithin(value.sourceBytes, 1, MEDIA_V2_SOURCE_MAX_BYTES) &&
    isFileName(value.name) &&
    value.mime === 'video/mp4' &&
    isIntegerWithin(value.durationMs, 1) &&
    isIntegerWithin(value.width, 2, 7680) &&
    isIntegerWithin(value.height, 2, 7680) &&
    isOneOf(value.profile, PROFILES) &&
    value.videoCodec === 'avc1' &&
    value.audioCodec === 'mp4a' &&
    value.frameRate === 24 &&
    isIntegerWithin(value.segmentDurationMs, MEDIA_V2_MIN_FRAGMENT_MS)
  );
}

function isFileName(value: unknown): boolean {
  // Trimming only serves to refuse a blank name; spaces around a sound one are kept. Control
  // characters up to 0x1f and both kinds of slash are refused.
  return isTextWithin(value, 1, 180) && value.trim() !== '' && !/[\0-\x1f/\\]/.test(value);
}

function isResult({ actualBytes, actualSegments, digest }: UnknownRecord): boolean {
  // Two segments are the least possible: the init segment and one of media.
  return (
    isIntegerWithin(actualBytes, 1, MEDIA_V2_STORED_MAX_BYTES) &&
    isIntegerWithin(actualSegments, 2, MEDIA_V2_MAX_SEGMENTS) &&
    isIdentifier(digest, 64)
  );
}

/**
 * Declared below the functions that use it, which works as long as none of them is called before
 * this module has finished loading.
 */
const SEGMENT_KEYS = ['index', 'kind', 'clearBytes', 'wireBytes', 'clearDigest'] as const;

function isSegment({ index, kind, clearBytes, wireBytes, clearDigest }: UnknownRecord, expectedIndex: number): boolean {
  // Position decides the kind: index 0 must be `init`, and a later index must be `media`.
  return (
    index === expectedIndex &&
    kind === (expectedIndex === 0 ? 'init' : 'media') &&
    isIntegerWithin(clearBytes, 1, MEDIA_V2_SEGMENT_CLEAR_MAX_BYTES) &&
    wireBytes === clearBytes + SEAL_BYTES &&
    isIdentifier(clearDigest, 64)
  );
}

/** Always in the same order: headers and journals are compared as texts. */
function pick<Result>(record: UnknownRecord, keys: readonly string[]): Result {
  // A missing key would come out as `undefined`, so callers check the exact set of members first.
  // Nested values are shared with the input, not copied.
  return Object.fromEntries(keys.map(key => [key, record[key]])) as Result;
}
