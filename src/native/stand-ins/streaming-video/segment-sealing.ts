import { hmac } from '@noble/hashes/hmac.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { secretBox } from '@/platform/secret-box';
import { SEAL_BYTES, SEGMENT_MAX_BYTES } from './limits';

export type SealedSegment = { index: number; nonce: Uint8Array; ciphertext: Uint8Array };

const NONCE_BYTES = 24;

/**
 * A secret box whose nonce begins with the segment's index, so that nobody can put one segment in another's place. The
 * rest of it follows from the content: sealing a segment once more gives the same bytes, and no sealed copy need be kept.
 */
function sealSegment(key: Uint8Array, index: number, clear: Uint8Array, clearDigest: Uint8Array): SealedSegment {
  const nonce = new Uint8Array(NONCE_BYTES);
  new DataView(nonce.buffer).setUint32(0, index);
  nonce.set(hmac(sha256, key, clearDigest).subarray(0, NONCE_BYTES - 4), 4);
  return { index, nonce, ciphertext: secretBox(key, nonce).encrypt(clear) };
}

function openSegment(key: Uint8Array, { index, nonce, ciphertext }: SealedSegment): Uint8Array {
  const isOwnPlace = new DataView(nonce.buffer, nonce.byteOffset).getUint32(0) === index;
  if (!isOwnPlace || ciphertext.length <= SEAL_BYTES || ciphertext.length > SEGMENT_MAX_BYTES) {
    throw new Error('Invalid video segment');
  }
  try {
    return secretBox(key, nonce).decrypt(ciphertext);
  } catch {
    throw new Error('Video segment authentication failed');
  }
}

export const segmentJobs = { sealSegment, openSegment };
