import { isExactRecord, isHex, isIntegerWithin } from '@/basics/record-checks';
import { BATCH_HEADER, decodeSealedBatch, encodeSealedBatch, SHORTEST_BATCH, sizeOfPiece } from './sealed-batch';

/** The smallest and the largest reply to a read of one part. */
export const FILE_PART_BINARY_READ_MIN = SHORTEST_BATCH;
export const FILE_PART_BINARY_READ_MAX = 355_056;
/** The largest batch, in either direction. */
export const FILE_PART_BATCH_MAX_BYTES = 720_000;
export const GROUP_FILE_PART_UPLOAD_MAX_BYTES = 1_440_000;
export const FILE_PART_BINARY_TYPE = 'application/vnd.rivu.file-parts-v1';
/** A group upload of more than two parts. */
export const GROUP_FILE_PART_UPLOAD_TYPE = 'application/vnd.rivu.group-file-parts-4-v1';

/** One sealed part of a file, in hex: a nonce of 24 bytes, and the ciphertext behind its authenticator of 16. */
export type SealedFilePart = { part: number; nonce: string; ciphertext: string };

/** The bytes of one received part. They are views into the body that they came in. */
export type ReceivedFilePart = { nonce: Uint8Array; ciphertext: Uint8Array };

/** 'VSKP'. */
const KIND = 0x56_53_4b_50;
const LONGEST_CIPHERTEXT = 355_000;
const HIGHEST_PART = 0xffff_ffff;

const INVALID_BATCH = 'Неверный пакет фрагментов файла.';
const DAMAGED_PART = 'Повреждённый фрагмент файла.';
const DAMAGED_BATCH = 'Повреждённый пакет фрагментов файла.';

/** Whether this is exactly the record by which a server offers binary batches. */
export function supportsFilePartBinary(capability: unknown): boolean {
  return (
    isExactRecord(capability, ['v', 'maxParts', 'maxBodyBytes', 'format']) &&
    capability.v === 1 &&
    capability.maxParts === 2 &&
    capability.maxBodyBytes === FILE_PART_BATCH_MAX_BYTES &&
    capability.format === 'rivu-parts-v1'
  );
}

/** The body of an upload. Only groups take 4 parts at once. */
export function encodeFilePartBinary(
  fileId: string,
  parts: readonly SealedFilePart[],
  maxParts: 2 | 4 = 2,
): Uint8Array<ArrayBuffer> {
  const size = isHex(fileId, 32) ? sizeOfBatch(parts, maxParts) : undefined;
  if (size === undefined) throw new Error(INVALID_BATCH);
  const pieces = parts.map(({ part, nonce, ciphertext }) => ({ index: part, nonce, ciphertext }));
  try {
    return encodeSealedBatch(KIND, fileId, pieces, size);
  } catch {
    throw new Error(INVALID_BATCH);
  }
}

function sizeOfBatch(parts: readonly SealedFilePart[], maxParts: number): number | undefined {
  if (!Array.isArray(parts) || parts.length < 1 || parts.length > maxParts) return undefined;
  const seen = new Set<number>();
  let size = BATCH_HEADER;
  for (const record of parts as unknown[]) {
    if (!isExactRecord(record, ['part', 'nonce', 'ciphertext'])) return undefined;
    const { part, nonce, ciphertext } = record;
    const room = sizeOfPiece(nonce, ciphertext, LONGEST_CIPHERTEXT);
    if (room === undefined || !isIntegerWithin(part, 0, HIGHEST_PART) || seen.has(part)) return undefined;
    seen.add(part);
    size += room;
  }
  return size <= (maxParts === 4 ? GROUP_FILE_PART_UPLOAD_MAX_BYTES : FILE_PART_BATCH_MAX_BYTES) ? size : undefined;
}

/** Reads the reply that carries part `part` of the file and nothing else. */
export function decodeFilePartBinaryRead(body: Uint8Array, fileId: string, part: number): ReceivedFilePart {
  const parts = body.length <= FILE_PART_BINARY_READ_MAX ? readBatch(body, fileId, [part]) : undefined;
  if (!parts) throw new Error(DAMAGED_PART);
  const { nonce, ciphertext } = parts[0]!;
  return { nonce, ciphertext };
}

/** Reads the reply to a read of one or two parts. They must come in the order in which they were asked for. */
export function decodeFilePartBinaryBatchRead(
  body: Uint8Array,
  fileId: string,
  parts: readonly number[],
): ({ part: number } & ReceivedFilePart)[] {
  const isSound = Array.isArray(parts) && parts.length <= 2 && new Set(parts).size === parts.length;
  const read = isSound && body.length <= FILE_PART_BATCH_MAX_BYTES ? readBatch(body, fileId, parts) : undefined;
  if (!read) throw new Error(DAMAGED_BATCH);
  return read;
}

function readBatch(
  body: Uint8Array,
  fileId: string,
  parts: readonly number[],
): ({ part: number } & ReceivedFilePart)[] | undefined {
  const pieces = isHex(fileId, 32) ? decodeSealedBatch(KIND, fileId, body, LONGEST_CIPHERTEXT) : undefined;
  if (pieces?.length !== parts.length || !pieces.every(({ index }, at) => index === parts[at])) return undefined;
  return pieces.map(({ index, nonce, ciphertext }) => ({ part: index, nonce, ciphertext }));
}
