/*
 * Packs sealed video segments into one binary batch and unpacks received ones. The byte layout is
 * left to the sealed-batch codec; this code adds the rules for video, such as the size limits and
 * distinct indexes in range. Decoding goes through `readSegments`, which yields nothing for a bad
 * batch, and the exported function turns that into an error. Segments come out either as bytes or,
 * built on top of that, as hex.
 */
import { isExactRecord, isIdentifier, isIntegerWithin } from '@/basics/record-checks';
import { hex } from '@/core/crypto/codecs';
import {
  BATCH_HEADER,
  decodeSealedBatch,
  encodeSealedBatch,
  type ReceivedPiece,
  SHORTEST_BATCH,
  sizeOfPiece,
} from '@/core/formats/sealed-batch';
import { MEDIA_V2_MAX_SEGMENTS } from '@/model/messages/streaming-video-card';
import {
  DAMAGED_SEGMENT,
  MEDIA_V2_BATCH_MAX_BYTES,
  MEDIA_V2_BATCH_MAX_SEGMENTS,
  MEDIA_V2_SEGMENT_MAX_BYTES,
  type MediaV2Segment,
} from './media-v2-records';

/**
 * Lets the reader of a reply refuse a shorter declared length before it reads the body.
 */
export const MEDIA_V2_BATCH_MIN_BYTES = SHORTEST_BATCH;

/** 'VSK2'. */
const KIND = 0x56_53_4b_32;

/**
 * For batches to be sent; `DAMAGED_BATCH` is for received ones.
 */
const INVALID_BATCH = 'Неверный пакет сегментов видео.';
const DAMAGED_BATCH = 'Повреждённый пакет сегментов видео.';

/** Whether these are the indexes of one batch: 1 to 8 different ones. */
export function areSegmentIndexes(value: unknown): value is readonly number[] {
  return (
    Array.isArray(value) &&
    value.length >= 1 &&
    value.length <= MEDIA_V2_BATCH_MAX_SEGMENTS &&
    new Set(value).size === value.length &&
    value.every(index => isIntegerWithin(index, 0, MEDIA_V2_MAX_SEGMENTS - 1))
  );
}

export function encodeMediaV2Segments(
  transferId: string,
  segments: readonly MediaV2Segment[],
): Uint8Array<ArrayBuffer> {
  if (!isIdentifier(transferId, 32) || !Array.isArray(segments)) throw new Error(INVALID_BATCH);
  // Sizing also checks the shape of each segment, so the indexes below are read from sound records
  // only. The sum starts with the batch header and is handed to the encoder as the size of the
  // whole batch.
  const size = segments.reduce((size, segment) => size + sizeOfSegment(segment), BATCH_HEADER);
  if (!areSegmentIndexes(segments.map(({ index }) => index)) || size > MEDIA_V2_BATCH_MAX_BYTES) {
    throw new Error(INVALID_BATCH);
  }
  try {
    return encodeSealedBatch(KIND, transferId, segments, size);
  } catch {
    throw new Error(DAMAGED_SEGMENT);
  }
}

/**
 * A nonce or ciphertext without a valid size counts as a damaged segment, not as an invalid batch.
 */
function sizeOfSegment(segment: unknown): number {
  if (!isExactRecord(segment, ['index', 'nonce', 'ciphertext'])) throw new Error(INVALID_BATCH);
  const size = sizeOfPiece(segment.nonce, segment.ciphertext, MEDIA_V2_SEGMENT_MAX_BYTES);
  if (size === undefined) throw new Error(DAMAGED_SEGMENT);
  return size;
}

/** With `expected` the batch must hold exactly these segments in this order. */
export function decodeMediaV2SegmentViews(
  batch: Uint8Array,
  transferId: string,
  expected?: readonly number[],
): ReceivedPiece[] {
  const segments = isIdentifier(transferId, 32) ? readSegments(batch, transferId, expected) : undefined;
  if (!segments) throw new Error(DAMAGED_BATCH);
  return segments;
}

function readSegments(
  batch: Uint8Array,
  transferId: string,
  expected: readonly number[] | undefined,
): ReceivedPiece[] | undefined {
  if (!(batch instanceof Uint8Array) || batch.length > MEDIA_V2_BATCH_MAX_BYTES) return undefined;
  const segments = decodeSealedBatch(KIND, transferId, batch, MEDIA_V2_SEGMENT_MAX_BYTES);
  const indexes = segments?.map(({ index }) => index);
  // The joined texts compare content and order at once: '7,2' isn't '2,7'. An empty `expected`
  // still counts as a request, and no batch can match it.
  const isAsked = !expected || expected.join() === indexes?.join();
  return areSegmentIndexes(indexes) && isAsked ? segments : undefined;
}

/**
 * Hex doubles the length of the data, so the views suit callers that can work with bytes.
 */
export function decodeMediaV2Segments(
  batch: Uint8Array,
  transferId: string,
  expected?: readonly number[],
): MediaV2Segment[] {
  return decodeMediaV2SegmentViews(batch, transferId, expected).map(({ index, nonce, ciphertext }) => ({
    index,
    nonce: hex(nonce),
    ciphertext: hex(ciphertext),
  }));
}
