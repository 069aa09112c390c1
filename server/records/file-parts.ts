import { FILE_PART_BYTES } from '@/core/formats/attachment-limits';
import { requireDiskRoom } from '../ground/disk-room';
import {
  invalid,
  readBox,
  readId,
  readInteger,
  readList,
  readQueryInteger,
  readQueryIntegers,
  readRecord,
} from '../ground/fields';
import { Refusal } from '../ground/refusal';
import { Reply, type Request, type Server } from '../ground/server';
import {
  FILE_PARTS_TYPE,
  LONGEST_PART,
  lengthOf,
  type PartBytes,
  readPartFrame,
  writePartFrame,
} from './file-part-frames';

/** Where sealed parts lie: those of personal chats, of groups, of secure rooms, and of statuses. */
export type PartTable = 'file_parts' | 'group_file_parts' | 'secure_file_parts' | 'story_parts';

export type PartedFile = {
  readonly file: number;
  readonly id: string;
  readonly bytes: number;
  readonly parts: number;
};

/** SQL for the parts of the files in `files`. */
export const partTable = (table: PartTable, files: string) => `
  CREATE TABLE IF NOT EXISTS ${table} (
    file INTEGER NOT NULL REFERENCES ${files} ON DELETE CASCADE,
    part INTEGER NOT NULL,
    nonce BLOB NOT NULL,
    ciphertext BLOB NOT NULL,
    PRIMARY KEY (file, part)
  ) STRICT;`;

/** SQL for what a file may take, and for how much of that hasn't come yet: every part counts as a full one. */
export const heldParts = (table: PartTable) => ({
  bytes: (file: string) => `${file}.parts * ${FILE_PART_BYTES}`,
  missing: (file: string) =>
    `(${file}.parts - (SELECT COUNT(*) FROM ${table} WHERE file = ${file}.file)) * ${FILE_PART_BYTES}`,
});

/** An upload of several parts, as bytes or as JSON. */
export function readPartBatch({ body, bytes }: Request, mostParts: number): { id: string; parts: PartBytes[] } {
  if (bytes) return readPartFrame(bytes, mostParts);
  return { id: readId(body.id), parts: readList(body.parts, 1, 2, readPart) };
}

export function readPart(value: unknown): PartBytes {
  const record = readRecord(value);
  return { part: readInteger(record.part, 0), ...readBox(record, 2 * LONGEST_PART) };
}

/** Refuses parts that the declared size has no room for. */
export function requireFitting(file: PartedFile, parts: readonly PartBytes[]): void {
  if (parts.some(({ part, ciphertext }) => part >= file.parts || ciphertext.length > longestPart(file, part))) {
    throw invalid();
  }
}

/** Sealed, a part holds its bytes as base64, and around them no more than a full one has room for. */
function longestPart({ bytes }: PartedFile, part: number): number {
  const base64 = (length: number) => 4 * Math.ceil(length / 3);
  const left = Math.min(FILE_PART_BYTES, bytes - part * FILE_PART_BYTES);
  return LONGEST_PART - base64(FILE_PART_BYTES) + base64(left);
}

/** A part that is there already stays: devices seal each part once, so a repeat brings nothing new. */
export function keepParts(server: Server, table: PartTable, file: number, parts: readonly PartBytes[]): void {
  requireDiskRoom(server, lengthOf(parts), 'begun');
  const keep = server.sql(`INSERT OR IGNORE INTO ${table} VALUES (?, ?, ?, ?)`);
  for (const { part, nonce, ciphertext } of parts) keep.run(file, part, nonce, ciphertext);
}

export function storedParts({ sql }: Server, table: PartTable, file: number): number[] {
  return sql<{ part: number }>(`SELECT part FROM ${table} WHERE file = ? ORDER BY part`)
    .all(file)
    .map(({ part }) => part);
}

/** Answers a device that asks for one part. */
export function partReply(server: Server, table: PartTable, file: PartedFile, request: Request): object {
  const part = loadPart(server, table, file, readQueryInteger(request.query.get('part'), file.parts - 1));
  if (request.headers.accept?.includes(FILE_PARTS_TYPE)) return frameReply(file.id, [part]);
  return { nonce: part.nonce.toString('hex'), ciphertext: part.ciphertext.toString('hex') };
}

/** Answers a device that asks for two parts at once. */
export function partsReply(server: Server, table: PartTable, file: PartedFile, query: URLSearchParams): Reply {
  const asked = readQueryIntegers(query.get('parts'), file.parts - 1, 2);
  return frameReply(
    file.id,
    asked.map(part => loadPart(server, table, file, part)),
  );
}

export function loadPart(
  { sql }: Server,
  table: PartTable,
  { file }: Pick<PartedFile, 'file'>,
  part: number,
): PartBytes {
  const stored = sql<PartBytes>(`SELECT part, nonce, ciphertext FROM ${table} WHERE file = ? AND part = ?`).get(
    file,
    part,
  );
  if (!stored) throw new Refusal(425, 'Файл ещё загружается.');
  return stored;
}

export function frameReply(id: string, parts: readonly PartBytes[]): Reply {
  return new Reply(200, writePartFrame(id, parts), FILE_PARTS_TYPE);
}

/** Devices know this text: they show the file as gone, without a word of failure. */
export function goneFile(status = 410): Refusal {
  // untranslated: it is never shown
  return new Refusal(status, 'Срок хранения файла истёк или отправка отменена.');
}

/** For an upload that goes on with a file which was never begun, or is no longer there. */
export const missingFile = () => new Refusal(404, 'Файл не найден. Отправьте его ещё раз.');
