/*
 * Turns pixels into PNG files and back, and thins out their colours. `encodePng` picks the form by
 * the colours it counts: up to 256 go into a palette with plain rows, more are written as bytes
 * that `filteredRows` prepares. Both end in `pngFile`, which packs the rows and wraps each part
 * with `chunk`. `predict` is shared, so that reading adds again what writing has subtracted.
 * `reduceColours` is an optional step between reading and writing, which can bring a picture down
 * to a palette.
 */
import { crc32, deflateSync, inflateSync } from 'node:zlib';

/** Eight bits a channel, four channels a pixel: red, green, blue, alpha. */
export type Pixels = { width: number; height: number; rgba: Uint8Array };

const SIGNATURE = Buffer.from('89504e470d0a1a0a', 'hex');
const RGB = 2;
const PALETTE = 3;
const RGBA = 6;

/** Reads what browsers write: eight bits a channel with or without alpha, not interlaced. */
export function decodePng(file: Buffer): Pixels {
  const data: Buffer[] = [];
  let header: Buffer = Buffer.alloc(0);
  for (let at = SIGNATURE.length; at < file.length; ) {
    const length = file.readUInt32BE(at);
    const type = file.toString('latin1', at + 4, at + 8);
    const content = file.subarray(at + 8, at + 8 + length);
    if (type === 'IHDR') header = content;
    if (type === 'IDAT') data.push(content);
    // The twelve further bytes are the length, the type and the check sum, four each.
    at += length + 12;
  }
  const [width, height, colours] = [header.readUInt32BE(0), header.readUInt32BE(4), header[9]];
  // Palette files, which `encodePng` itself writes for few colours, are refused here.
  if (header[8] !== 8 || (colours !== RGB && colours !== RGBA)) throw new Error('Not a picture from a browser.');
  const size = colours === RGB ? 3 : 4;
  const rows = inflateSync(Buffer.concat(data));
  // Starts out opaque, because rows without alpha fill just three of the four bytes.
  const rgba = new Uint8Array(width * height * 4).fill(255);
  let above: Uint8Array = new Uint8Array(width * size);
  for (let y = 0; y < height; y++) {
    const start = y * (width * size + 1);
    const row = rows.subarray(start + 1, start + 1 + width * size);
    // Runs from left to right in place, because `predict` needs the bytes to the left already
    // restored. The sum wraps at 256 as the difference did: 250 + 10 is stored as 4.
    for (let x = 0; x < row.length; x++) row[x]! += predict(rows[start]!, row, above, x, size);
    for (let x = 0; x < width; x++) rgba.set(row.subarray(x * size, (x + 1) * size), (y * width + x) * 4);
    above = row;
  }
  return { width, height, rgba };
}

/** Writes few colours as a palette, many as they are; both without loss. */
export function encodePng({ width, height, rgba }: Pixels): Buffer {
  // Sees each pixel as one number without copying. This needs a `byteOffset` that is a multiple of
  // four; otherwise the constructor throws.
  const colours = new Uint32Array(rgba.buffer, rgba.byteOffset, width * height);
  const places = new Map<number, number>();
  // Stops at 257 colours: by then it is clear that no palette will do, and the map stays small.
  for (const colour of colours) if (!places.has(colour) && places.size <= 256) places.set(colour, places.size);
  const isOpaque = rgba.every((value, index) => index % 4 !== 3 || value === 255);
  if (places.size > 256) {
    const size = isOpaque ? 3 : 4;
    const bytes = Uint8Array.from({ length: width * height * size }, (_, index) =>
      size === 4 ? rgba[index]! : rgba[Math.floor(index / 3) * 4 + (index % 3)]!,
    );
    return pngFile(width, height, isOpaque ? RGB : RGBA, filteredRows(bytes, width * size, size), []);
  }
  const palette = new Uint8Array(new Uint32Array(places.keys()).buffer);
  // The first byte of each row stays 0, which means that the row is not filtered.
  const rows = Buffer.alloc((width + 1) * height);
  for (let y = 0; y < height; y++)
    for (let x = 0; x < width; x++) rows[y * (width + 1) + 1 + x] = places.get(colours[y * width + x]!)!;
  return pngFile(width, height, PALETTE, rows, [
    chunk('PLTE', Buffer.from(palette.filter((_, index) => index % 4 !== 3))),
    ...(isOpaque ? [] : [chunk('tRNS', Buffer.from(palette.filter((_, index) => index % 4 === 3)))]),
  ]);
}

/** The same picture with at most `count` colours: the widest group of colours is halved until there are enough groups. */
export function reduceColours({ width, height, rgba }: Pixels, count: number): Pixels {
  const amounts = new Map<number, number>();
  const colours = new Uint32Array(rgba.buffer, rgba.byteOffset, width * height);
  for (const colour of colours) amounts.set(colour, (amounts.get(colour) ?? 0) + 1);
  const channel = (colour: number, index: number) => (colour >>> (index * 8)) & 255;

  const measure = (members: number[]) => {
    const total = members.reduce((sum, colour) => sum + amounts.get(colour)!, 0);
    const spreads = [0, 1, 2, 3].map(index => {
      let [sum, squares] = [0, 0];
      for (const colour of members) {
        const value = channel(colour, index);
        sum += value * amounts.get(colour)!;
        squares += value * value * amounts.get(colour)!;
      }
      // The sum of squared distances from the mean, where each pixel counts: the values 0 and 10,
      // once each, give 100 - 100 / 2 = 50.
      return { index, mean: sum / total, spread: squares - (sum * sum) / total };
    });
    const widest = spreads.reduce((best, next) => (next.spread > best.spread ? next : best));
    return { members, means: spreads.map(({ mean }) => Math.round(mean)), widest };
  };

  const groups = [measure([...amounts.keys()])];
  while (groups.length < count) {
    const group = groups.reduce((best, next) => (next.widest.spread > best.widest.spread ? next : best));
    const { index, mean } = group.widest;
    const low = group.members.filter(colour => channel(colour, index) <= mean);
    // `low` holds all members only if they don't differ in their widest channel. As this is the
    // group with the greatest spread, no other can be halved either, and fewer than `count` groups
    // remain.
    if (low.length === group.members.length) break;
    const high = group.members.filter(colour => channel(colour, index) > mean);
    groups.splice(groups.indexOf(group), 1, measure(low), measure(high));
  }
  const replacements = new Map<number, number>();
  for (const { members, means } of groups) {
    const colour = new Uint32Array(Uint8Array.from(means).buffer)[0]!;
    for (const member of members) replacements.set(member, colour);
  }
  return { width, height, rgba: new Uint8Array(colours.map(colour => replacements.get(colour)!).buffer) };
}

function pngFile(width: number, height: number, colours: number, rows: Uint8Array, between: Buffer[]): Buffer {
  const header = Buffer.alloc(13);
  header.writeUInt32BE(width, 0);
  header.writeUInt32BE(height, 4);
  header.set([8, colours], 8);
  const data = deflateSync(rows, { level: 9, memLevel: 9 });
  return Buffer.concat([
    SIGNATURE,
    chunk('IHDR', header),
    ...between,
    chunk('IDAT', data),
    chunk('IEND', Buffer.alloc(0)),
  ]);
}

function chunk(type: string, content: Buffer): Buffer {
  const named = Buffer.concat([Buffer.from(type, 'latin1'), content]);
  const [length, sum] = [Buffer.alloc(4), Buffer.alloc(4)];
  length.writeUInt32BE(content.length);
  // The sum covers the type and the content, but not the length.
  sum.writeUInt32BE(crc32(named));
  return Buffer.concat([length, named, sum]);
}

/** Each row with the filter that leaves the smallest differences: they pack best. */
function filteredRows(bytes: Uint8Array, width: number, size: number): Uint8Array {
  const height = bytes.length / width;
  const rows = new Uint8Array((width + 1) * height);
  let above: Uint8Array = new Uint8Array(width);
  for (let y = 0; y < height; y++) {
    const row = bytes.subarray(y * width, (y + 1) * width);
    let least = Number.POSITIVE_INFINITY;
    for (let filter = 0; filter < 5; filter++) {
      // Predicts from the unfiltered bytes, since a reader has restored those by the time it needs
      // them.
      const filtered = row.map((value, x) => value - predict(filter, row, above, x, size));
      // A byte of 250 stands for a difference of -6 and counts as 6.
      const sum = filtered.reduce((total, value) => total + Math.min(value, 256 - value), 0);
      if (sum >= least) continue;
      least = sum;
      rows[y * (width + 1)] = filter;
      rows.set(filtered, y * (width + 1) + 1);
    }
    above = row;
  }
  return rows;
}

/** What each of the five filters expects at `x`, from the pixel to the left and those above. */
function predict(filter: number, row: Uint8Array, above: Uint8Array, x: number, size: number): number {
  const left = x < size ? 0 : row[x - size]!;
  const up = above[x]!;
  if (filter === 0) return 0;
  if (filter === 1) return left;
  if (filter === 2) return up;
  if (filter === 3) return (left + up) >> 1;
  const corner = x < size ? 0 : above[x - size]!;
  // How far left + up - corner lies from each of the three. With 10 to the left, 20 above and 10
  // in the corner it is 20: the distances are 10, 0 and 10, so `up` is taken.
  const [toLeft, toUp, toCorner] = [Math.abs(up - corner), Math.abs(left - corner), Math.abs(left + up - 2 * corner)];
  if (toLeft <= toUp && toLeft <= toCorner) return left;
  return toUp <= toCorner ? up : corner;
}
