/*
 * Checks that encoding loses nothing, in both forms of file. Pictures of many colours go through
 * `encodePng` and back through `decodePng`; the palette file is taken apart by hand, as
 * `decodePng` accepts none.
 */
import { inflateSync } from 'node:zlib';
import { expect, test } from 'vitest';
import { decodePng, encodePng, type Pixels, reduceColours } from './png';

const picture = (alpha: (x: number) => number): Pixels => {
  const [width, height] = [40, 30];
  const rgba = new Uint8Array(width * height * 4);
  for (let y = 0; y < height; y++)
    for (let x = 0; x < width; x++) rgba.set([x * 6, y * 8, (x * y) % 251, alpha(x)], (y * width + x) * 4);
  return { width, height, rgba };
};

test.each([
  ['opaque', () => 255],
  ['half transparent', (x: number) => x * 5],
])('a picture of many colours, %s, keeps every pixel', (_, alpha) => {
  const pixels = picture(alpha);
  expect(decodePng(encodePng(pixels))).toEqual(pixels);
});

test('few colours become a palette whose places are the pixels', () => {
  const few = reduceColours(
    picture(x => (x < 20 ? 0 : 255)),
    16,
  );
  const file = encodePng(few);
  const part = (type: string) => {
    // The length of a part stands in the four bytes before its type.
    const at = file.indexOf(type, 0, 'latin1');
    return file.subarray(at + 4, at + 4 + file.readUInt32BE(at - 4));
  };
  const [colours, alphas, rows] = [part('PLTE'), part('tRNS'), inflateSync(part('IDAT'))];
  expect(colours.length).toBeLessThanOrEqual(16 * 3);
  const drawn = Array.from({ length: few.width * few.height }, (_, index) => {
    // Each row starts with a filter byte: pixel 41 is the second of row 1 and lies at 1 * 41 + 1 +
    // 1 = 43.
    const place = rows[Math.floor(index / few.width) * (few.width + 1) + 1 + (index % few.width)]!;
    return [...colours.subarray(place * 3, place * 3 + 3), alphas[place]];
  });
  expect(drawn.flat()).toEqual([...few.rgba]);
});
