import { CLEAR_SEGMENT_MAX_BYTES } from './limits';

const UNREADABLE = 'The encoder wrote no MP4';

/**
 * Cuts a growing fragmented MP4 into segments: the first is its head, `ftyp` and `moov`, each later one a fragment, `moof`
 * and `mdat`. A fragment too large for one segment becomes several: players take the pieces one after the other.
 */
export function createSegmentCutter(emit: (segment: Uint8Array<ArrayBuffer>) => Promise<void>) {
  let waiting: Uint8Array<ArrayBuffer>[] = [];
  let length = 0;
  /** The end of the last whole box in `waiting`. */
  let whole = 0;

  async function emitFirst(bytes: number): Promise<void> {
    const all = joined(waiting, length);
    waiting = [all.subarray(bytes)];
    length -= bytes;
    whole = 0;
    for (let start = 0; start < bytes; start += CLEAR_SEGMENT_MAX_BYTES) {
      await emit(all.slice(start, Math.min(bytes, start + CLEAR_SEGMENT_MAX_BYTES)));
    }
  }

  return {
    async write(bytes: Uint8Array): Promise<void> {
      // The encoder writes into the same memory again.
      waiting.push(new Uint8Array(bytes));
      length += bytes.length;
      while (length >= whole + 8) {
        waiting = [joined(waiting, length)];
        const view = new DataView(waiting[0]!.buffer, waiting[0]!.byteOffset + whole);
        const size = view.getUint32(0);
        const isEnd = [0x6d6f6f76, 0x6d646174].includes(view.getUint32(4)); // "moov", "mdat"
        // 0 and 1 stand for sizes that a fragment never has.
        if (size < 8) throw new Error(UNREADABLE);
        if (length < whole + size) return;
        whole += size;
        if (isEnd) await emitFirst(whole);
      }
    },
    /** What follows the last fragment, the table of fragments, is a segment of its own: the last one needn't wait for it. */
    async end(): Promise<void> {
      if (whole !== length) throw new Error(UNREADABLE);
      if (length) await emitFirst(length);
    },
  };
}

function joined(pieces: Uint8Array<ArrayBuffer>[], length: number): Uint8Array<ArrayBuffer> {
  if (pieces.length === 1) return pieces[0]!;
  const all = new Uint8Array(length);
  let at = 0;
  for (const piece of pieces) {
    all.set(piece, at);
    at += piece.length;
  }
  return all;
}
