import { isExactRecord, isIdentifier, isIntegerWithin, isTextWithin } from '@/basics/record-checks';
import { hex, unhexInto } from '@/core/crypto/codecs';
import { MEDIA_V2_MAX_SEGMENTS } from '@/model/messages/streaming-video-card';
import {
  DAMAGED_SEGMENT,
  MEDIA_V2_BATCH_MAX_BYTES,
  MEDIA_V2_BATCH_MAX_SEGMENTS,
  MEDIA_V2_SEGMENT_MAX_BYTES,
  type MediaV2Segment,
} from './media-v2-records';

/** One segment of nothing but its authenticator. */
export const MEDIA_V2_BATCH_MIN_BYTES = 72;

/** One segment as it stands in a received batch: views, no copies. */
export type MediaV2SegmentView = { index: number; nonce: Uint8Array; ciphertext: Uint8Array };

/*
 * A batch is 'VSK2', 1, 0, the number of segments, 0, the transfer's id (16 bytes), and then for each segment: its index
 * (4), the nonce (24), the length of the ciphertext (4) and the ciphertext. Numbers stand with the high byte first.
 */
const MAGIC = 0x56_53_4b_32;
const HEADER = 24;
const RECORD_HEADER = 32;
const NONCE = 24;
const SHORTEST_CIPHERTEXT = 16;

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
  const size = segments.reduce((size, segment) => size + sizeOfSegment(segment), HEADER);
  if (!areSegmentIndexes(segments.map(({ index }) => index)) || size > MEDIA_V2_BATCH_MAX_BYTES) {
    throw new Error(INVALID_BATCH);
  }
  const batch = new Uint8Array(size);
  const view = new DataView(batch.buffer);
  view.setUint32(0, MAGIC);
  batch[4] = 1;
  batch[6] = segments.length;
  unhexInto(transferId, batch, 8);
  let at = HEADER;
  for (const { index, nonce, ciphertext } of segments) {
    const length = ciphertext.length / 2;
    view.setUint32(at, index);
    view.setUint32(at + 4 + NONCE, length);
    try {
      unhexInto(nonce, batch, at + 4);
      unhexInto(ciphertext, batch, at + RECORD_HEADER);
    } catch {
      throw new Error(DAMAGED_SEGMENT);
    }
    at += RECORD_HEADER + length;
  }
  return batch;
}

/** Looks at the lengths only; whether the texts are hex shows when they are written. */
function sizeOfSegment(segment: unknown): number {
  if (!isExactRecord(segment, ['index', 'nonce', 'ciphertext'])) throw new Error(INVALID_BATCH);
  const { nonce, ciphertext } = segment;
  if (
    !isTextWithin(nonce, 2 * NONCE, 2 * NONCE) ||
    !isTextWithin(ciphertext, 2 * SHORTEST_CIPHERTEXT, 2 * MEDIA_V2_SEGMENT_MAX_BYTES) ||
    ciphertext.length % 2 !== 0
  ) {
    throw new Error(DAMAGED_SEGMENT);
  }
  return RECORD_HEADER + ciphertext.length / 2;
}

/** With `expected` the batch must hold exactly these segments in this order. */
export function decodeMediaV2SegmentViews(
  batch: Uint8Array,
  transferId: string,
  expected?: readonly number[],
): MediaV2SegmentView[] {
  const segments = isIdentifier(transferId, 32) ? readSegments(batch, transferId, expected) : undefined;
  if (!segments) throw new Error(DAMAGED_BATCH);
  return segments;
}

function readSegments(
  batch: Uint8Array,
  transferId: string,
  expected: readonly number[] | undefined,
): MediaV2SegmentView[] | undefined {
  if (
    !(batch instanceof Uint8Array) ||
    !isIntegerWithin(batch.length, MEDIA_V2_BATCH_MIN_BYTES, MEDIA_V2_BATCH_MAX_BYTES)
  ) {
    return undefined;
  }
  const view = new DataView(batch.buffer, batch.byteOffset, batch.length);
  const count = batch[6]!;
  if (view.getUint32(0) !== MAGIC || view.getUint32(4) !== ((1 << 24) | (count << 8))) return undefined;
  if (hex(batch.subarray(8, HEADER)) !== transferId) return undefined;

  const segments: MediaV2SegmentView[] = [];
  let at = HEADER;
  while (segments.length < count) {
    if (at + RECORD_HEADER > batch.length) return undefined;
    const length = view.getUint32(at + 4 + NONCE);
    const start = at + RECORD_HEADER;
    const end = start + length;
    if (!isIntegerWithin(length, SHORTEST_CIPHERTEXT, MEDIA_V2_SEGMENT_MAX_BYTES) || end > batch.length)
      return undefined;
    segments.push({
      index: view.getUint32(at),
      nonce: batch.subarray(at + 4, at + 4 + NONCE),
      ciphertext: batch.subarray(start, end),
    });
    at = end;
  }
  const indexes = segments.map(({ index }) => index);
  const isAsked =
    !expected || (expected.length === count && indexes.every((index, place) => index === expected[place]));
  return at === batch.length && areSegmentIndexes(indexes) && isAsked ? segments : undefined;
}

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
