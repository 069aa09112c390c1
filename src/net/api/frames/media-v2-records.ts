/*
 * Turns JSON replies about streamed video into typed values, or throws an error with a Russian
 * message. The parsers take `unknown`, refuse records with a missing or an extra key, hold numbers
 * to fixed limits and build a new object from the checked values. They share small checks for
 * index lists, for the batch policy and for records of fixed values. The limits at the top also
 * bound the binary batches of segments, which carry as bytes what is hex text here.
 */
import { isExactRecord, isIntegerWithin, isRecord, type UnknownRecord } from '@/basics/record-checks';
import { isSoundBox, type SealedBox } from '@/core/crypto/sealed-packets';
import {
  MEDIA_V2_MAX_SEGMENTS,
  MEDIA_V2_SOURCE_MAX_BYTES,
  MEDIA_V2_STORED_MAX_BYTES,
} from '@/model/messages/streaming-video-card';

/** Stands in every request and reply about streamed video. */
export const MEDIA_V2_PROTOCOL = 2 as const;
/** The largest sealed segment, with its authenticator of 16 bytes. */
export const MEDIA_V2_SEGMENT_MAX_BYTES = 1_048_576;
/**
 * The sealed limit without the authenticator: 1,048,576 - 16 = 1,048,560.
 */
export const MEDIA_V2_SEGMENT_CLEAR_MAX_BYTES = 1_048_560;
export const MEDIA_V2_BATCH_MAX_SEGMENTS = 8;
/**
 * Counts the whole body with its headers, so it can be reached before the limit of 8 segments:
 * four ciphertexts of 1,048,576 bytes already make 4,194,304 and leave no room for a header.
 */
export const MEDIA_V2_BATCH_MAX_BYTES = 4_194_304;
/** The type of a segment batch, in either direction. */
export const MEDIA_V2_BINARY_TYPE = 'application/vnd.rivu.media-v2-segments-v1';
export const MEDIA_V2_DOWNLOAD_TYPE = 'application/vnd.rivu.media-v2-download-v1';
/** Asks a state read for the size of each segment too. */
export const MEDIA_V2_STATUS_WITH_SIZES = 'application/json; rivu-media-v2-segment-sizes=1';
export const MEDIA_V2_BINARY_FORMAT = 'rivu-media-v2-segments-v1';

/** What a batch may be. The numbers are fixed: a server that names others is refused. */
export type MediaV2BatchPolicy = {
  v: 2;
  format: typeof MEDIA_V2_BINARY_FORMAT;
  /**
   * These literal types tie the policy to the constants: a changed constant doesn't compile in
   * `parseMediaV2SegmentBatch` until the type is changed with it.
   */
  maxSegments: 8;
  maxBodyBytes: 4_194_304;
  maxSegmentBytes: 1_048_576;
};

/**
 * The index counts from 0 and stays below `MEDIA_V2_MAX_SEGMENTS`. Nonce and ciphertext are hex
 * text.
 */
export type MediaV2Segment = { index: number } & SealedBox;

export type MediaV2ProtocolReply = {
  protocol: 2;
  segmentBatch: MediaV2BatchPolicy;
  maxSourceBytes: number;
  maxStoredBytes: number;
};

/** `uploaded` names the segments that the server holds already; of a video that was delivered it holds none any more. */
export type MediaV2StartReply = { protocol: 2; segmentBatch: MediaV2BatchPolicy; uploaded: number[] } & (
  | { delivered: true }
  | { delivered: false; state: 'open' | 'final' }
);

/** `uploaded` names the segments of this one request. */
export type MediaV2UploadReply = { ok: true; uploaded: number[]; contiguousSegments: number; segmentCount: number };

/**
 * Told apart by `state`: a caller must check for 'final' before the compiler lets it reach `final`
 * and the actual sizes.
 */
export type MediaV2StatusReply = {
  protocol: 2;
  sourceBytes: number;
  reservedBytes: number;
  maxSegments: number;
  /** How many segments there are from the first one on without a gap. */
  contiguousSegments: number;
  segmentCount: number;
  wireBytes: number;
  /** One page of the segments that are there; `more` follow. */
  available: number[];
  more: boolean;
  segmentBatch: MediaV2BatchPolicy;
  /** The sealed size of each available segment, where the request asked for it. */
  segmentWireBytes?: number[];
} & (
  | { state: 'open'; ready: false }
  | { state: 'final'; ready: true; actualBytes: number; actualSegments: number; final: SealedBox }
);

/**
 * Shared with the batch encoder, so a broken box gives the same message in a received status as in
 * a batch about to be sent.
 */
export const DAMAGED_SEGMENT = 'Повреждённый зашифрованный сегмент видео.';
/**
 * The most indexes that one page of a status may list.
 */
const MOST_LISTED = 64;
const INVALID_START = 'Неверный ответ начала потоковой передачи видео.';
const INVALID_UPLOAD = 'Неверный ответ загрузки сегментов видео.';
const INVALID_STATUS = 'Неверный статус потоковой передачи видео.';

/**
 * Compares the value with the client's own constants and returns the client's object, not the
 * received one.
 */
export function parseMediaV2SegmentBatch(value: unknown): MediaV2BatchPolicy {
  const policy: MediaV2BatchPolicy = {
    v: 2,
    format: MEDIA_V2_BINARY_FORMAT,
    maxSegments: MEDIA_V2_BATCH_MAX_SEGMENTS,
    maxBodyBytes: MEDIA_V2_BATCH_MAX_BYTES,
    maxSegmentBytes: MEDIA_V2_SEGMENT_MAX_BYTES,
  };
  if (!isExactly(value, policy)) throw new Error('Неверные параметры потоковой передачи видео.');
  return policy;
}

/**
 * `segmentBatch` is split off because `isExactly` compares with `===`, which two separate objects
 * never pass. A missing policy or other limits count as an unsupported server, while a policy with
 * other numbers fails with the message of `parseMediaV2SegmentBatch`.
 */
export function parseMediaV2Protocol(value: unknown): MediaV2ProtocolReply {
  const limits = { maxSourceBytes: MEDIA_V2_SOURCE_MAX_BYTES, maxStoredBytes: MEDIA_V2_STORED_MAX_BYTES };
  if (isRecord(value)) {
    const { segmentBatch, ...rest } = value;
    if (segmentBatch !== undefined && isExactly(rest, { protocol: MEDIA_V2_PROTOCOL, ...limits })) {
      return { protocol: MEDIA_V2_PROTOCOL, segmentBatch: parseMediaV2SegmentBatch(segmentBatch), ...limits };
    }
  }
  throw new Error('Сервер не поддерживает новую передачу видео. Обновите Rivu и повторите попытку.');
}

/**
 * A delivered video has an empty `uploaded` and no `state` key; one not delivered must have a
 * `state`. The exact key lists enforce this, so `delivered: true` together with `state: 'open'` is
 * refused.
 */
export function parseMediaV2StartResponse(value: unknown): MediaV2StartReply {
  const keys = ['delivered', 'protocol', 'segmentBatch', 'uploaded'];
  if (!isRecord(value) || value.protocol !== MEDIA_V2_PROTOCOL) throw new Error(INVALID_START);
  const { delivered, state, uploaded } = value;
  if (!areIndexes(uploaded, MEDIA_V2_MAX_SEGMENTS)) throw new Error(INVALID_START);
  const segmentBatch = batchPolicyOr(value, INVALID_START);
  const reply = { protocol: MEDIA_V2_PROTOCOL, segmentBatch, uploaded: [...uploaded] };
  if (delivered === true && isExactRecord(value, keys) && uploaded.length === 0) return { ...reply, delivered };
  if (delivered === false && isExactRecord(value, [...keys, 'state']) && (state === 'open' || state === 'final')) {
    return { ...reply, delivered, state };
  }
  throw new Error(INVALID_START);
}

export function parseMediaV2UploadResponse(value: unknown): MediaV2UploadReply {
  if (!isExactRecord(value, ['ok', 'uploaded', 'contiguousSegments', 'segmentCount'])) throw new Error(INVALID_UPLOAD);
  const { ok, uploaded, contiguousSegments, segmentCount } = value;
  // An upload answers for at least one segment and at most the 8 of a batch, so an empty list is
  // refused and `segmentCount` starts at 1.
  if (
    ok !== true ||
    !areIndexes(uploaded, MEDIA_V2_BATCH_MAX_SEGMENTS) ||
    uploaded.length === 0 ||
    !isIntegerWithin(contiguousSegments, 0, MEDIA_V2_MAX_SEGMENTS) ||
    !isIntegerWithin(segmentCount, 1, MEDIA_V2_MAX_SEGMENTS)
  ) {
    throw new Error(INVALID_UPLOAD);
  }
  return { ok, uploaded: [...uploaded], contiguousSegments, segmentCount };
}

export function parseMediaV2ReadyResponse(value: unknown): { ok: true; ready: true } {
  if (!isExactly(value, { ok: true, ready: true })) throw new Error('Неверное подтверждение готовности видео.');
  return { ok: true, ready: true };
}

export function parseMediaV2OkResponse(value: unknown): { ok: true } {
  if (!isExactly(value, { ok: true })) throw new Error('Неверное подтверждение потоковой передачи видео.');
  return { ok: true };
}

export function parseMediaV2CancelResponse(value: unknown): { ok: true; cancelled: true } {
  if (!isExactly(value, { ok: true, cancelled: true })) throw new Error('Неверное подтверждение отмены видео.');
  return { ok: true, cancelled: true };
}

const STATUS_KEYS = [
  'protocol',
  'state',
  'ready',
  'sourceBytes',
  'reservedBytes',
  'maxSegments',
  'contiguousSegments',
  'segmentCount',
  'wireBytes',
  'available',
  'more',
  'segmentBatch',
];
/**
 * Allowed, and then required, only where `state` is 'final': an open status with `actualBytes`
 * fails the key check.
 */
const FINAL_KEYS = ['actualBytes', 'actualSegments', 'final'];

export function parseMediaV2Status(value: unknown): MediaV2StatusReply {
  if (!isRecord(value)) throw new Error(INVALID_STATUS);
  // Read before the other checks, so a damaged box throws `DAMAGED_SEGMENT` even when other fields
  // are wrong too. An absent one stays undefined, and a final state without it ends as
  // `INVALID_STATUS`.
  const final = 'final' in value ? parseFinalBox(value.final) : undefined;
  const { state, ready, more, sourceBytes, reservedBytes, maxSegments } = value;
  const { contiguousSegments, segmentCount, wireBytes, available, actualBytes, actualSegments } = value;
  // The order matters: `maxSegments`, `reservedBytes` and `segmentCount` are proven to be integers
  // in range before they serve as bounds for later fields. With `maxSegments` 4 and `segmentCount`
  // 2, `contiguousSegments` may be 0 to 2 and `available` may name 0 to 3.
  if (
    !isExactRecord(value, state === 'final' ? [...STATUS_KEYS, ...FINAL_KEYS] : STATUS_KEYS, ['segmentWireBytes']) ||
    value.protocol !== MEDIA_V2_PROTOCOL ||
    typeof more !== 'boolean' ||
    !isIntegerWithin(sourceBytes, 1, MEDIA_V2_SOURCE_MAX_BYTES) ||
    !isIntegerWithin(reservedBytes, 1, MEDIA_V2_STORED_MAX_BYTES) ||
    !isIntegerWithin(maxSegments, 1, MEDIA_V2_MAX_SEGMENTS) ||
    !isIntegerWithin(segmentCount, 0, maxSegments) ||
    !isIntegerWithin(contiguousSegments, 0, segmentCount) ||
    !isIntegerWithin(wireBytes, 0, reservedBytes + 128 * maxSegments) ||
    !areIndexes(available, MOST_LISTED, maxSegments)
  ) {
    throw new Error(INVALID_STATUS);
  }
  // Where no sizes came, the spread of `false` adds nothing, so the result has no
  // `segmentWireBytes` key at all.
  const reply = {
    sourceBytes,
    reservedBytes,
    maxSegments,
    contiguousSegments,
    segmentCount,
    wireBytes,
    available: [...available],
    more,
    segmentBatch: batchPolicyOr(value, INVALID_STATUS),
    ...('segmentWireBytes' in value && {
      segmentWireBytes: parseSizes(value.segmentWireBytes, available.length, wireBytes),
    }),
  };
  // `ready` must agree with `state`: 'open' with `ready: true` matches neither branch and reaches
  // the last throw.
  if (state === 'open' && ready === false) return { protocol: MEDIA_V2_PROTOCOL, state, ready, ...reply };
  if (
    state === 'final' &&
    ready === true &&
    final &&
    isIntegerWithin(actualBytes, 1, reservedBytes) &&
    isIntegerWithin(actualSegments, 1, maxSegments)
  ) {
    return { protocol: MEDIA_V2_PROTOCOL, state, ready, ...reply, actualBytes, actualSegments, final };
  }
  throw new Error(INVALID_STATUS);
}

/**
 * Sizes match `available` one for one. Their sum may be less than `wireBytes`, because a page
 * needn't list all segments, but never more. `every` runs before `reduce`, so only checked numbers
 * are added up.
 */
function parseSizes(sizes: unknown, count: number, wireBytes: number): number[] {
  const isSound =
    Array.isArray(sizes) &&
    sizes.length === count &&
    sizes.every(size => isIntegerWithin(size, 16, MEDIA_V2_SEGMENT_MAX_BYTES)) &&
    sizes.reduce((sum, size) => sum + size, 0) <= wireBytes;
  if (!isSound) throw new Error('Неверные размеры сегментов потокового видео.');
  return [...sizes];
}

/**
 * The limit is doubled because the ciphertext is hex here, with two characters to a byte.
 */
function parseFinalBox(value: unknown): SealedBox {
  if (!isExactRecord(value, ['nonce', 'ciphertext']) || !isSoundBox(value, 2 * MEDIA_V2_SEGMENT_MAX_BYTES)) {
    throw new Error(DAMAGED_SEGMENT);
  }
  return { nonce: value.nonce, ciphertext: value.ciphertext };
}

/** Different indexes below `end`, at most `most` of them. */
function areIndexes(value: unknown, most: number, end = MEDIA_V2_MAX_SEGMENTS): value is number[] {
  // The length is checked first, so no set is built from an overlong list. A set drops repeats:
  // [5, 5] leaves one value for a length of 2 and is refused. An empty list passes, and a caller
  // that needs an index must check for that itself.
  return (
    Array.isArray(value) &&
    value.length <= most &&
    new Set(value).size === value.length &&
    value.every(index => isIntegerWithin(index, 0, end - 1))
  );
}

/**
 * Gives a bad policy inside a larger reply the message of that reply.
 */
function batchPolicyOr({ segmentBatch }: UnknownRecord, failure: string): MediaV2BatchPolicy {
  try {
    return parseMediaV2SegmentBatch(segmentBatch);
  } catch {
    throw new Error(failure);
  }
}

/**
 * Values are compared with `===`, so `wanted` should hold only primitives.
 */
function isExactly(value: unknown, wanted: UnknownRecord): boolean {
  const keys = Object.keys(wanted);
  return isExactRecord(value, keys) && keys.every(key => value[key] === wanted[key]);
}
