import { expect, test } from 'vitest';
import { fittedSize } from './fitted-size';
import { withoutNotes } from './photo-notes';
import { readPictureHeader } from './picture-header';

const bytes = (letters: string) => Uint8Array.from(letters, letter => letter.charCodeAt(0));
const segment = (marker: number, content: string) =>
  `\xff${String.fromCharCode(marker, (content.length + 2) >> 8, (content.length + 2) & 255)}${content}`;

const turned = 'Exif\0\0II*\0\b\0\0\0\x01\0\x12\x01\x03\0\x01\0\0\0\x06\0\0\0\0\0\0\0';
const frame = segment(0xc2, '\b\x0b\xb8\x0f\xa0\x03'.padEnd(15, '\0'));
const scan = `${segment(0xda, 'scan')}a\xff\0b\xff\xd1c${segment(0xc4, 'table')}${segment(0xda, 'scan')}d`;
const small = segment(0xe0, 'JFIF\0, and a small copy of the whole face');
const photo = `\xff\xd8${small}\xff\xff${segment(0xe1, `${turned}GPS`)}${segment(0xe2, 'MPF'.padEnd(65_000))}${segment(0xe2, 'ICC_PROFILE')}${segment(0xfe, 'Anna')}${frame}${scan}\xff\xd9film`;

test.each([
  ['a photo held upright, with long notes', photo, { mime: 'image/jpeg', width: 3000, height: 4000, isTurned: true }],
  ['GIF', `GIF89a\x02\x01\x03\0`, { mime: 'image/gif', width: 258, height: 3 }],
  [
    'GIF with a frame larger than itself, behind notes',
    `GIF89a\x02\0\x02\0\x80\0\0......!\xfe${`\xff${'.'.repeat(255)}`.repeat(300)}\0!\xf9\x01.\0,\0\0\x01\0\0\x80\0\x80`,
    { mime: 'image/gif', width: 32_768, height: 32_769 },
  ],
  ['WebP, plain', `RIFF....WEBPVP8 ....\0\0\0\x9d\x01*\x02\x01\x03\0`, { mime: 'image/webp', width: 258, height: 3 }],
  ['WebP, lossless', `RIFF....WEBPVP8L..../\x01\x81\0\0`, { mime: 'image/webp', width: 258, height: 3 }],
  ['WebP, extended', `RIFF....WEBPVP8X....\0\0\0\0\x01\x01\0\x02\0\0`, { mime: 'image/webp', width: 258, height: 3 }],
  [
    'HEIC of tiles',
    `....ftypheic....ispe\0\0\0\0\0\0\x0f\xc0\0\0\x0b\xd0....ispe\0\0\0\0\0\0\x02\0\0\0\x02\0`,
    { mime: 'image/heic', width: 4032, height: 3024 },
  ],
  ['a JPEG that ends before its size', photo.slice(0, 60_000), null],
  ['a film', '....ftypisom', null],
])('%s is known by its first bytes', async (_, letters, header) => {
  const file = bytes(letters.padEnd(64, '\0'));
  expect(await readPictureHeader(async (start, length) => file.subarray(start, start + length))).toEqual(header);
});

test('a photo without notes keeps every point, its colours and its turn', async () => {
  const bare = withoutNotes(bytes(photo))!;
  const letters = String.fromCharCode(...bare);
  expect(letters.endsWith(`${segment(0xe2, 'ICC_PROFILE')}${frame}${scan}\xff\xd9`)).toBe(true);
  expect(letters).not.toMatch(/GPS|MPF|Anna|film|face/);
  expect(await readPictureHeader(async () => bare)).toMatchObject({ width: 3000, height: 4000 });
  expect(withoutNotes(bytes(photo.slice(0, -10)))).toBe(null);
});

test.each([
  [3840, 2160, 1280, 720, 2, 1280, 720],
  [1080, 1920, 854, 480, 2, 480, 852],
  [1280, 704, 1280, 480, 2, 872, 480],
  [4624, 3468, 1600, 1600, 1, 1599, 1200],
  [1, 9000, 1600, 1600, 1, 1, 1600],
  [1, 1, 1280, 720, 2, 2, 2],
])('%i × %i fits %i and %i in steps of %i', (width, height, edge, shortEdge, step, wide, high) => {
  expect(fittedSize({ width, height }, edge, { shortEdge, step })).toEqual({ width: wide, height: high });
});
