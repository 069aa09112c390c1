import { bytesToHex, hexToBytes } from '@noble/ciphers/utils.js';
import { BATCH_MAX_BYTES, BATCH_MAX_SEGMENTS, MAX_SEGMENTS, SEAL_BYTES, SEGMENT_MAX_BYTES } from './limits';
import type { SealedSegment } from './segment-sealing';

const MAGIC = 0x56534b32; // "VSK2"
const HEAD_BYTES = 24;
const SEGMENT_HEAD_BYTES = 32;

const INVALID = 'Invalid video segment batch';

/** The form in which sealed segments travel: a head with the transfer's id, then each segment behind a head of its own. */
export function encodeBatch(transferId: string, segments: readonly SealedSegment[]): Uint8Array<ArrayBuffer> {
  const length = segments.reduce((sum, { ciphertext }) => sum + SEGMENT_HEAD_BYTES + ciphertext.length, HEAD_BYTES);
  if (segments.length < 1 || segments.length > BATCH_MAX_SEGMENTS || length > BATCH_MAX_BYTES) throw new Error(INVALID);
  const batch = new Uint8Array(length);
  const view = new DataView(batch.buffer);
  view.setUint32(0, MAGIC);
  batch.set([1, 0, segments.length, 0], 4);
  batch.set(hexToBytes(transferId), 8);
  let at = HEAD_BYTES;
  for (const { index, nonce, ciphertext } of segments) {
    view.setUint32(at, index);
    batch.set(nonce, at + 4);
    view.setUint32(at + 28, ciphertext.length);
    batch.set(ciphertext, at + SEGMENT_HEAD_BYTES);
    at += SEGMENT_HEAD_BYTES + ciphertext.length;
  }
  return batch;
}

/**
 * Reads the batch at the beginning of `bytes`: its segments, as views, and its length. Undefined while it isn't all
 * there. A length beyond the limits fails at once, before anybody waits for that much.
 */
export function decodeBatch(
  bytes: Uint8Array,
  transferId: string,
): { segments: SealedSegment[]; length: number } | undefined {
  if (bytes.length < HEAD_BYTES) return undefined;
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  const count = bytes[6]!;
  const isHead = view.getUint32(0) === MAGIC && bytes[4] === 1 && bytes[5] === 0 && bytes[7] === 0;
  if (!isHead || count < 1 || count > BATCH_MAX_SEGMENTS || bytesToHex(bytes.subarray(8, HEAD_BYTES)) !== transferId) {
    throw new Error(INVALID);
  }
  const segments: SealedSegment[] = [];
  let at = HEAD_BYTES;
  for (let number = 0; number < count; number++) {
    const start = at + SEGMENT_HEAD_BYTES;
    if (bytes.length < start) return undefined;
    const index = view.getUint32(at);
    const size = view.getUint32(at + 28);
    at = start + size;
    const isKnown = segments.some(segment => segment.index === index);
    if (index >= MAX_SEGMENTS || isKnown || size < SEAL_BYTES || size > SEGMENT_MAX_BYTES || at > BATCH_MAX_BYTES) {
      throw new Error(INVALID);
    }
    if (bytes.length < at) return undefined;
    segments.push({ index, nonce: bytes.subarray(start - 28, start - 4), ciphertext: bytes.subarray(start, at) });
  }
  return { segments, length: at };
}
