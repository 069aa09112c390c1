import { isTextWithin } from '@/basics/record-checks';
import { hex, unhexInto } from '@/core/crypto/codecs';
import type { SealedBox } from '@/core/crypto/sealed-packets';

/*
 * Several sealed pieces of one file in one body: four letters for the kind of batch, 1, 0, the number of pieces, 0, the
 * file's id (16 bytes), and then for each piece its index (4), the nonce (24), the length of the ciphertext (4) and the
 * ciphertext. Numbers stand with the high byte first.
 */
export const BATCH_HEADER = 24;
const PIECE_HEADER = 32;
const NONCE = 24;
const SHORTEST_CIPHERTEXT = 16;

/** One piece of nothing but its authenticator. */
export const SHORTEST_BATCH = BATCH_HEADER + PIECE_HEADER + SHORTEST_CIPHERTEXT;

/** A received piece: its bytes are views into the body that it came in. */
export type ReceivedPiece = { index: number; nonce: Uint8Array; ciphertext: Uint8Array };

/** The room that a piece takes; nothing for wrong lengths. Whether the texts are hex shows when they are written. */
export function sizeOfPiece(nonce: unknown, ciphertext: unknown, longestCiphertext: number): number | undefined {
  const isSound =
    isTextWithin(nonce, 2 * NONCE, 2 * NONCE) &&
    isTextWithin(ciphertext, 2 * SHORTEST_CIPHERTEXT, 2 * longestCiphertext) &&
    ciphertext.length % 2 === 0;
  return isSound ? PIECE_HEADER + ciphertext.length / 2 : undefined;
}

/** `size` is `BATCH_HEADER` with what `sizeOfPiece` gives for each piece. Fails for texts that aren't hex. */
export function encodeSealedBatch(
  kind: number,
  fileId: string,
  pieces: readonly ({ index: number } & SealedBox)[],
  size: number,
): Uint8Array<ArrayBuffer> {
  const batch = new Uint8Array(size);
  const view = new DataView(batch.buffer);
  view.setUint32(0, kind);
  batch[4] = 1;
  batch[6] = pieces.length;
  unhexInto(fileId, batch, 8);
  let at = BATCH_HEADER;
  for (const { index, nonce, ciphertext } of pieces) {
    const length = ciphertext.length / 2;
    view.setUint32(at, index);
    unhexInto(nonce, batch, at + 4);
    view.setUint32(at + 4 + NONCE, length);
    unhexInto(ciphertext, batch, at + PIECE_HEADER);
    at += PIECE_HEADER + length;
  }
  return batch;
}

/** The pieces in their order, or nothing for a body that isn't whole, of another kind or of another file. */
export function decodeSealedBatch(
  kind: number,
  fileId: string,
  body: Uint8Array,
  longestCiphertext: number,
): ReceivedPiece[] | undefined {
  if (body.length < SHORTEST_BATCH) return undefined;
  const view = new DataView(body.buffer, body.byteOffset, body.length);
  const count = body[6]!;
  if (view.getUint32(0) !== kind || view.getUint32(4) !== ((1 << 24) | (count << 8))) return undefined;
  if (hex(body.subarray(8, BATCH_HEADER)) !== fileId) return undefined;
  const pieces: ReceivedPiece[] = [];
  let at = BATCH_HEADER;
  while (pieces.length < count) {
    if (at + PIECE_HEADER > body.length) return undefined;
    const length = view.getUint32(at + 4 + NONCE);
    const start = at + PIECE_HEADER;
    const end = start + length;
    if (length < SHORTEST_CIPHERTEXT || length > longestCiphertext || end > body.length) return undefined;
    pieces.push({
      index: view.getUint32(at),
      nonce: body.subarray(at + 4, at + 4 + NONCE),
      ciphertext: body.subarray(start, end),
    });
    at = end;
  }
  return at === body.length ? pieces : undefined;
}
