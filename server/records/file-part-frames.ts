import { type BoxBytes, invalid } from '../ground/fields';

/** The type of a body that carries sealed file parts as bytes. */
export const FILE_PARTS_TYPE = 'application/vnd.rivu.file-parts-v1';
export const LONGEST_BATCH = 720_000;
/** Uploads to groups may carry four parts. */
export const GROUP_UPLOAD_TYPE = 'application/vnd.rivu.group-file-parts-4-v1';
export const LONGEST_GROUP_UPLOAD = 1_440_000;
/** Bytes of one sealed part. */
export const LONGEST_PART = 355_000;

/** What the server offers wherever it takes or gives parts as bytes. */
export const FILE_PARTS_OFFER = { v: 1, maxParts: 2, maxBodyBytes: LONGEST_BATCH, format: 'rivu-parts-v1' } as const;
/** What it says of batches at the start of an upload. */
export const BATCH_OFFERS = {
  filePartBatch: { v: 1, maxParts: 2, maxBodyBytes: 1_500_000 },
  filePartBinaryBatch: FILE_PARTS_OFFER,
} as const;

export type PartBytes = BoxBytes & {
  readonly part: number;
};

export const lengthOf = (parts: readonly PartBytes[]): number =>
  parts.reduce((sum, { ciphertext }) => sum + ciphertext.length, 0);

const HEADER = 24;
const RECORD_HEADER = 32;

/** The four letters of a frame, and the bytes of its longest part. */
const FILE_PARTS = { letters: 'VSKP', longest: LONGEST_PART };

/** The parts of one file, in the order given: its letters, 1, 0, their number, 0, the file's id, and a record for each. */
export function writePartFrame(id: string, parts: readonly PartBytes[], letters = FILE_PARTS.letters): Buffer {
  const header = Buffer.concat([Buffer.from(letters), Buffer.from([1, 0, parts.length, 0]), Buffer.from(id, 'hex')]);
  const records = parts.flatMap(({ part, nonce, ciphertext }) => {
    const record = Buffer.alloc(RECORD_HEADER);
    record.writeUInt32BE(part, 0);
    nonce.copy(record, 4);
    record.writeUInt32BE(ciphertext.length, 28);
    return [record, ciphertext];
  });
  return Buffer.concat([header, ...records]);
}

export function readPartFrame(
  frame: Buffer,
  mostParts: number,
  { letters, longest }: { readonly letters: string; readonly longest: number } = FILE_PARTS,
): { id: string; parts: PartBytes[] } {
  const count = frame[6] ?? 0;
  const isFrame =
    frame.length >= HEADER &&
    frame.toString('latin1', 0, 4) === letters &&
    frame.readUInt32BE(4) === ((1 << 24) | (count << 8)) &&
    count >= 1 &&
    count <= mostParts;
  if (!isFrame) throw invalid();
  const parts: PartBytes[] = [];
  let at = HEADER;
  for (let index = 0; index < count; index++) {
    if (at + RECORD_HEADER > frame.length) throw invalid();
    const length = frame.readUInt32BE(at + 28);
    const start = at + RECORD_HEADER;
    if (length < 16 || length > longest || start + length > frame.length) throw invalid();
    parts.push({
      part: frame.readUInt32BE(at),
      nonce: frame.subarray(at + 4, at + 28),
      ciphertext: frame.subarray(start, start + length),
    });
    at = start + length;
  }
  if (at !== frame.length) throw invalid();
  return { id: frame.toString('hex', 8, HEADER), parts };
}
