/*
 * Builds tiny JPEGs segment by segment and gives each preview text to both readers, which must
 * agree: a text with a ratio parses unchanged, and one without is refused. No picture data is
 * needed, since reading stops at the scan marker or at the end of the bytes.
 */
import { expect, test } from 'vitest';
import { encodeMediaBase64 } from '@/core/crypto/codecs';
import { parseProgressiveAttachment, progressivePreviewRatio } from './progressive-preview';

const START = [0xff, 0xd8];
const SCAN = [0xff, 0xda, 0, 2];

function frame(width: number, height: number, marker = 0xc0, length = 8) {
  // The length counts its own two bytes but not the two of the marker, so 8 keeps all ten bytes.
  // Height comes before width, each with its high byte first: 256 is written as 1, 0.
  return [0xff, marker, 0, length, 8, height >> 8, height & 255, width >> 8, width & 255, 0].slice(0, 2 + length);
}

function preview(...jpeg: number[][]) {
  return `data:image/jpeg;base64,${encodeMediaBase64(Uint8Array.from(jpeg.flat()))}`;
}

// The ratio comes from the first frame, yet later ones are still measured: 10 by 20 followed by
// 300 by 20 gives nothing, as 300 exceeds 256.
test.each([
  ['a plain frame', preview(START, frame(256, 144), SCAN), 256 / 144],
  ['fill bytes before a marker', preview(START, [0xff, 0xff], frame(10, 20, 0xc2), SCAN), 0.5],
  ['a segment before the frame', preview(START, [0xff, 0xe0, 0, 3, 1], frame(10, 20), SCAN), 0.5],
  ['no scan after the frame', preview(START, frame(10, 20)), 0.5],
  ['a frame too wide', preview(START, frame(257, 1), SCAN), undefined],
  ['no height', preview(START, frame(1, 0), SCAN), undefined],
  ['a second frame too large', preview(START, frame(10, 20), frame(300, 20), SCAN), undefined],
  ['a lossless frame only', preview(START, frame(10, 20, 0xc3), SCAN), undefined],
  ['the scan before any frame', preview(START, SCAN, frame(10, 20)), undefined],
  ['a segment past the end', preview(START, [0xff, 0xe0, 0xff, 0xff, 1, 2]), undefined],
  ['a segment without a length', preview(START, [0xff, 0xe0, 0, 1], frame(10, 20)), undefined],
  ['fill bytes to the end', preview(START, [0xff, 0xff, 0xff, 0xff, 0xff]), undefined],
  ['no JPEG', preview([1, 2, 3, 4, 5, 6]), undefined],
  ['another picture type', preview(START, frame(10, 20)).replace('jpeg', 'png'), undefined],
  ['one character too many', preview(START, frame(10, 20), SCAN, Array(6140).fill(0)), undefined],
  ['a cut text', 'data:image/jpeg;base64,/9j/w', undefined],
])('%s', (_, text, ratio) => {
  expect(progressivePreviewRatio(text)).toBe(ratio);
  const delivery = { v: 1, preview: text };
  if (ratio === undefined) expect(() => parseProgressiveAttachment(delivery)).toThrow('Неверное превью вложения.');
  else expect(parseProgressiveAttachment(delivery)).toEqual(delivery);
});
