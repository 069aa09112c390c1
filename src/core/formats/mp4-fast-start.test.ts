/*
 * Builds tiny MP4 files box by box and checks both the move of the tables to the front and the
 * test for a playable beginning. The builders nest: `words` makes the numbers, `box` puts a size
 * and a type before its content, and `moov` wraps tables at the depth where they are looked for.
 * The film holds readable text, so a moved place can be proved by reading what stands there.
 */
import { expect, test } from 'vitest';
import { fastStartEncodedMp4, playableMp4Prefix } from './mp4-fast-start';

function box(type: string, ...content: (Buffer | string)[]): Buffer {
  const body = Buffer.concat(content.map(part => Buffer.from(part)));
  return Buffer.concat([words(body.length + 8), Buffer.from(type), body]);
}
function words(...values: number[]): Buffer {
  const all = Buffer.alloc(4 * values.length);
  for (const [index, value] of values.entries()) all.writeUInt32BE(value, 4 * index);
  return all;
}

const head = Buffer.concat([box('ftyp', 'isom'), box('free', 'xx')]);
const film = box('mdat', 'FIRST-SECOND');
/**
 * The first byte of the film's content: 22 bytes of `head`, then 8 of the film's own box head,
 * give 30. 'SECOND' begins 6 bytes further on.
 */
const first = head.length + 8;
const stco = (...places: number[]) => box('stco', words(0, places.length, ...places));
const moov = (...tables: Buffer[]) =>
  box('moov', box('mvhd', 'x'), box('trak', box('mdia', box('minf', box('stbl', ...tables)))));

test.each([
  ['four bytes', stco(first, first + 6), 4],
  ['eight bytes', box('co64', words(0, 2, 0, first, 0, first + 6)), 8],
])('the tables come first, and name the same places of the film in %s', (_, table, size) => {
  const tables = moov(table);
  const file = new Uint8Array(Buffer.concat([head, film, tables]));
  // `file` was copied out of the Buffer, so its `buffer` holds this file and nothing else. A small
  // Buffer may share a larger pool, and its `buffer` would bring that along.
  const moved = Buffer.from(fastStartEncodedMp4(file).buffer);
  expect(moved.length).toBe(head.length + film.length + tables.length);
  expect(moved.subarray(head.length + tables.length)).toEqual(film);
  const end = head.length + tables.length;
  // The table ends the moved `moov`, so its entries are found from the end: first the last but
  // one, then the last. Of an eight-byte place this reads the low half, which is enough for such
  // small files.
  const found = [2, 1].map(place => moved.readUInt32BE(end - (place - 1) * size - 4));
  expect(found.map(place => moved.toString('latin1', place, place + 5))).toEqual(['FIRST', 'SECON']);
});

const tables = moov(stco(first));
test.each<[what: string, parts: Buffer[]]>([
  ['has its tables first', [tables, film]],
  ['has two films', [film, film, tables]],
  ['goes on behind its tables', [film, tables, box('free', '')]],
  ['names a place outside of the film', [film, moov(stco(first - 1))]],
  ['names no place', [film, moov()]],
  ['has more places than it says', [film, moov(box('stco', words(0, 1, first, first)))]],
  ['is in fragments', [film, box('moov', tables.subarray(8), box('mvex', ''))]],
  ['is cut off', [film, tables.subarray(0, -3)]],
])('a file that %s stays as it is', (_, parts) => {
  const file = new Uint8Array(Buffer.concat([head, ...parts]));
  // The function works in place, so it gets a copy. Otherwise a file changed by mistake would be
  // compared with itself.
  expect(fastStartEncodedMp4(new Uint8Array(file))).toEqual(file);
});

// `missing` is how many bytes are cut from the end. Of the large film 300,000 bytes remain, more
// than the 262,144 asked for; the small film has only 12, so one missing byte is too many.
test.each<[what: string, parts: Buffer[], missing: number, isPlayable: boolean]>([
  ['with its tables first', [tables, film], 0, true],
  ['whose film has begun', [tables, box('mdat', Buffer.alloc(400_000))], 100_000, true],
  ['of whose film too little is there', [tables, film], 1, false],
  ['of which only the tables are there', [tables, film], film.length, false],
  ['whose tables are cut off', [tables, film], film.length + 1, false],
  ['with its tables behind the film', [film, tables], 0, false],
])('a film %s can be played or not', (_, parts, missing, isPlayable) => {
  const file = new Uint8Array(Buffer.concat([head, ...parts]));
  expect(playableMp4Prefix(file.subarray(0, file.length - missing), file.length)).toBe(isPlayable);
});
