/*
 * Builds tiny picture files and checks which of them pass as still pictures, and with which
 * message the others are refused. The helpers write the framing of PNG, WebP and HEIC with filler
 * in place of pixels, so a verdict can rest on structure alone. A file is a string with one
 * character per byte until the test turns it into bytes.
 */
import { expect, test } from 'vitest';
import { MEDIA_COMPRESSION_ERRORS } from '@/net/api/records/compression-policy';
import { assertStaticImage } from './static-image';

const { unsupported, failed } = MEDIA_COMPRESSION_ERRORS;
/**
 * PNG and HEIC want the highest byte first, WebP the lowest. `latin1` keeps each byte one
 * character, also above 0x7f.
 */
const number = (value: number, isLittle = false) => {
  const bytes = Buffer.alloc(4);
  if (isLittle) bytes.writeUInt32LE(value);
  else bytes.writeUInt32BE(value);
  return bytes.toString('latin1');
};
/**
 * The length counts the content alone: a chunk of length 5 takes 4 + 4 + 5 + 4 = 17 bytes, with
 * `sum!` where the checksum belongs.
 */
const png = (...chunks: [type: string, length: number][]) =>
  `\x89PNG\r\n\x1a\n${chunks.map(([type, length]) => `${number(length)}${type}${'x'.repeat(length)}sum!`).join('')}`;
/**
 * Content of odd length gets a padding byte that its length doesn't count: `x` has length 1 but
 * takes 2. A reader that forgets this misses the `ANIM` chunk behind it.
 */
const webp = (...chunks: [type: string, content: string][]) => {
  const body = chunks.map(([type, content]) => {
    return `${type}${number(content.length, true)}${content}${content.length % 2 ? '\0' : ''}`;
  });
  return `RIFF....WEBP${body.join('')}`;
};
/**
 * Unlike the chunks above, a box counts its own 8 bytes of header: `mdat` with one byte has size
 * 9.
 */
const box = (type: string, content: string) => `${number(8 + content.length)}${type}${content}`;
const heic = (brands: string, ...boxes: string[]) => `${box('ftyp', brands)}${boxes.join('')}`;
const [meta, data] = [box('meta', '\0\0\0\0'), box('mdat', 'x')];

// A row without a fourth member must pass. In `VP8X` the first byte holds flags, and \x02 marks an
// animation. A box of size 0 runs to the end of the file; size 1 says that a size of 8 bytes
// follows, here 8 + 8 + 1 = 17.
test.each<[what: string, mime: string, file: string, failure?: string]>([
  ['photo', 'image/jpeg', '\xff\xd8'],
  ['text', 'image/jpeg', 'Hello', unsupported],
  ['picture', 'image/png', png(['IHDR', 13], ['IDAT', 5])],
  ['animation', 'image/png', png(['IHDR', 13], ['acTL', 8], ['IDAT', 5]), unsupported],
  ['cut picture', 'image/png', png(['IHDR', 13], ['IDAT', 50]).slice(0, -20), failed],
  ['picture', 'image/webp', webp(['VP8X', '\x10...'], ['VP8 ', 'x'])],
  ['animation', 'image/webp', webp(['VP8X', '\x02...'], ['VP8 ', 'x']), unsupported],
  ['animation behind an odd chunk', 'image/webp', webp(['ICCP', 'x'], ['ANIM', '......']), unsupported],
  ['cut picture', 'image/webp', webp(['VP8 ', 'xxxxxx']).slice(0, -2), failed],
  ['photo', 'image/heic', heic('heic\0\0\0\0mif1heic', meta, data)],
  ['photo whose data runs to the end', 'image/heif', heic('mif1\0\0\0\0', meta, `${number(0)}mdatxx`)],
  ['photo with a long size', 'image/heic', heic('heic\0\0\0\0', meta, `${number(1)}mdat${number(0)}${number(17)}x`)],
  ['sequence', 'image/heic', heic('heic\0\0\0\0hevc', meta, data), unsupported],
  ['film', 'image/heic', heic('heic\0\0\0\0', meta, data, box('moov', '')), unsupported],
  ['photo without data', 'image/heic', heic('heic\0\0\0\0', meta), unsupported],
  ['photo with two descriptions', 'image/heic', heic('heic\0\0\0\0', meta, meta, data), unsupported],
  ['cut photo', 'image/heic', heic('heic\0\0\0\0', meta, data).slice(0, -1), unsupported],
  ['nothing', 'image/heic', '', unsupported],
  ['anything else', 'image/gif', ''],
])('%s as %s', (_what, mime, file, failure) => {
  const check = () => assertStaticImage(new Uint8Array(Buffer.from(file, 'latin1')), mime);
  if (failure) expect(check).toThrow(failure);
  else check();
});
