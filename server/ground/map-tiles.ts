import { crc32, deflateSync } from 'node:zlib';

const SIZE = 256;
const FURTHEST_LEVEL = 19;
const MAIN_STREET = 6;
const SIDE_STREET = 2;

/** Red, green, blue of a main street, a side street, water, a park, and houses. */
const COLOURS = [
  [250, 214, 140],
  [255, 255, 255],
  [170, 211, 223],
  [205, 232, 190],
  [242, 239, 233],
  [232, 226, 216],
];
const [WATER, HOUSES] = [2, 5];

/** A picture of a town that nobody knows: maps work without any other server. Nothing for a path that names no tile. */
export function mapTile(path: string): Buffer | undefined {
  const names = /^\/(\d{1,2})\/(\d{1,6})\/(\d{1,6})\.png$/.exec(path);
  if (!names) return undefined;
  const [level, column, row] = names.slice(1).map(Number) as [number, number, number];
  if (level > FURTHEST_LEVEL || Math.max(column, row) >= 2 ** level) return undefined;
  // Each line begins with how it is packed: not at all.
  const pixels = Buffer.alloc(SIZE * (SIZE + 1));
  for (let y = 0; y < SIZE; y++) {
    for (let x = 0; x < SIZE; x++) pixels[y * (SIZE + 1) + x + 1] = colourAt(column * SIZE + x, row * SIZE + y);
  }
  const header = Buffer.alloc(13);
  header.writeUInt32BE(SIZE, 0);
  header.writeUInt32BE(SIZE, 4);
  header.set([8, 3], 8);
  return Buffer.concat([
    Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'),
    chunk('IHDR', header),
    chunk('PLTE', Buffer.from(COLOURS.flat())),
    chunk('IDAT', deflateSync(pixels)),
    chunk('IEND', Buffer.alloc(0)),
  ]);
}

/** Streets along a grid, and between them houses, parks and water. */
function colourAt(x: number, y: number): number {
  if (Math.min(x % 200, y % 200) < MAIN_STREET) return 0;
  if (Math.min(x % 50, y % 50) < SIDE_STREET) return 1;
  const block = Math.floor(x / 50) * 7919 + Math.floor(y / 50) * 104_729;
  return Math.min(HOUSES, WATER + (((block ^ (block >>> 7)) >>> 0) % 13));
}

function chunk(type: string, content: Buffer): Buffer {
  const named = Buffer.concat([Buffer.from(type, 'latin1'), content]);
  const [length, sum] = [Buffer.alloc(4), Buffer.alloc(4)];
  length.writeUInt32BE(content.length);
  sum.writeUInt32BE(crc32(named));
  return Buffer.concat([length, named, sum]);
}
