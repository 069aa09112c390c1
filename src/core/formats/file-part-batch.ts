import { isExactRecord, isHex, isIntegerWithin, isTextWithin } from '@/basics/record-checks';
import { hex, unhexInto } from '@/core/crypto/codecs';

/** The smallest and the largest reply to a read of one part. */
export const FILE_PART_BINARY_READ_MIN = 72;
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

/*
 * A batch is 'VSKP', 1, 0, the number of parts, 0, the file's id (16 bytes), and then for each part: its index (4), the
 * nonce (24), the length of the ciphertext (4) and the ciphertext. Numbers stand with the high byte first.
 */
const MAGIC = 0x56_53_4b_50;
const HEADER = 24;
const RECORD_HEADER = 32;
const NONCE = 24;

const SHORTEST_CIPHERTEXT = 16;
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
  const batch = new Uint8Array(size);
  const view = new DataView(batch.buffer);
  view.setUint32(0, MAGIC);
  batch[4] = 1;
  batch[6] = parts.length;
  try {
    unhexInto(fileId, batch, 8);
    let at = HEADER;
    for (const { part, nonce, ciphertext } of parts) {
      const length = ciphertext.length / 2;
      view.setUint32(at, part);
      unhexInto(nonce, batch, at + 4);
      view.setUint32(at + 4 + NONCE, length);
      unhexInto(ciphertext, batch, at + RECORD_HEADER);
      at += RECORD_HEADER + length;
    }
  } catch {
    throw new Error(INVALID_BATCH);
  }
  return batch;
}

/** Looks at lengths and numbers only; whether the texts are hex shows when they are written. */
function sizeOfBatch(parts: readonly SealedFilePart[], maxParts: number): number | undefined {
  if (!Array.isArray(parts) || parts.length < 1 || parts.length > maxParts) return undefined;
  const seen = new Set<number>();
  let size = HEADER;
  for (const record of parts as unknown[]) {
    if (
      !isExactRecord(record, ['part', 'nonce', 'ciphertext']) ||
      !isIntegerWithin(record.part, 0, HIGHEST_PART) ||
      seen.has(record.part) ||
      !isTextWithin(record.nonce, 2 * NONCE, 2 * NONCE) ||
      !isTextWithin(record.ciphertext, 2 * SHORTEST_CIPHERTEXT, 2 * LONGEST_CIPHERTEXT) ||
      record.ciphertext.length % 2 !== 0
    ) {
      return undefined;
    }
    seen.add(record.part);
    size += RECORD_HEADER + record.ciphertext.length / 2;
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
  if (body.length < FILE_PART_BINARY_READ_MIN || !isHex(fileId, 32)) return undefined;
  const view = new DataView(body.buffer, body.byteOffset, body.length);
  const header = (1 << 24) | (parts.length << 8);
  if (view.getUint32(0) !== MAGIC || view.getUint32(4) !== header || hex(body.subarray(8, HEADER)) !== fileId) {
    return undefined;
  }
  const read: ({ part: number } & ReceivedFilePart)[] = [];
  let at = HEADER;
  for (const part of parts) {
    if (at + RECORD_HEADER > body.length || view.getUint32(at) !== part) return undefined;
    const length = view.getUint32(at + 4 + NONCE);
    const start = at + RECORD_HEADER;
    const end = start + length;
    if (length < SHORTEST_CIPHERTEXT || length > LONGEST_CIPHERTEXT || end > body.length) return undefined;
    read.push({ part, nonce: body.subarray(at + 4, at + 4 + NONCE), ciphertext: body.subarray(start, end) });
    at = end;
  }
  return at === body.length ? read : undefined;
}
