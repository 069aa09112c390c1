/*
 * Pins the binary form of a segment batch and what its encoder and decoder refuse. One batch is
 * written out in hex as the reference. The damage tests take a sound batch of two segments, spoil
 * one place in it and expect the decoder's one message.
 */
import { expect, test } from 'vitest';
import type { MediaV2Segment } from './media-v2-records';
import { decodeMediaV2Segments, decodeMediaV2SegmentViews, encodeMediaV2Segments } from './segment-batch';

const id = 'ab'.repeat(16);
const segment = (index: number, bytes = 16): MediaV2Segment => ({
  index,
  nonce: 'cd'.repeat(24),
  ciphertext: 'ef'.repeat(bytes),
});
/**
 * Built anew on each call, since `changed` writes into it.
 */
const pair = () => encodeMediaV2Segments(id, [segment(7, 20), segment(2)]);

test('the smallest batch, byte by byte', () => {
  // A header of 24 bytes that ends with the 16 of the id, then index, nonce, length and
  // ciphertext: 24 + 4 + 24 + 4 + 16 = 72. The index 0xfff is 4095, the highest allowed.
  const batch = Buffer.from(`56534b3201000100${id}00000fff${'cd'.repeat(24)}00000010${'ef'.repeat(16)}`, 'hex');
  expect(batch).toHaveLength(72);
  expect(Buffer.from(encodeMediaV2Segments(id, [segment(4095)]))).toEqual(batch);
  expect(decodeMediaV2Segments(batch, id)).toEqual([segment(4095)]);
  // What was received isn't copied.
  expect(decodeMediaV2SegmentViews(batch, id)[0]!.ciphertext.buffer).toBe(batch.buffer);
});

test('segments come in the order of the batch, which must be the one asked for', () => {
  expect(decodeMediaV2Segments(pair(), id, [7, 2])).toEqual([segment(7, 20), segment(2)]);
  for (const asked of [[2, 7], [7], [7, 2, 3], []]) {
    expect(() => decodeMediaV2Segments(pair(), id, asked)).toThrow('Повреждённый пакет сегментов видео.');
  }
});

const changed = (at: number, value: number) => {
  const batch = pair();
  batch[at] = value;
  return batch;
};
// The first segment starts at 24, with its length at 52 to 55 and its 20 bytes of ciphertext up to
// 75. So 24 + 32 + 20 + 3 = 79 is the last byte of the second index, and 0x10 at 26 turns the
// first index into 0x1007, or 4103.
test.each([
  ['another magic', changed(3, 0x50)],
  ['another version', changed(4, 2)],
  ['a reserved byte', changed(7, 1)],
  ['no segment', changed(6, 0)],
  ['fewer segments than said', changed(6, 3)],
  ['more segments than said', changed(6, 1)],
  ['another transfer', changed(23, 0)],
  ['the same segment twice', changed(24 + 32 + 20 + 3, 7)],
  ['an index out of range', changed(26, 0x10)],
  ['a length beyond the end', changed(24 + 31, 200)],
  ['a cut end', pair().subarray(0, -1)],
  ['a byte too many', new Uint8Array([...pair(), 0])],
])('a batch with %s is refused', (_name, batch) => {
  expect(() => decodeMediaV2Segments(batch, id)).toThrow('Повреждённый пакет сегментов видео.');
});

// Four ciphertexts of 2 ** 20 bytes fill the body limit before any header is counted. Hex in
// capitals is refused too.
test.each([
  [[], 'Неверный пакет сегментов видео.'],
  [Array.from({ length: 9 }, (_, index) => segment(index)), 'Неверный пакет сегментов видео.'],
  [[segment(1), segment(1)], 'Неверный пакет сегментов видео.'],
  [[0, 1, 2, 3].map(index => segment(index, 2 ** 20)), 'Неверный пакет сегментов видео.'],
  [[{ ...segment(1), nonce: 'cd'.repeat(23) }], 'Повреждённый зашифрованный сегмент видео.'],
  [[{ ...segment(1), ciphertext: 'EF'.repeat(16) }], 'Повреждённый зашифрованный сегмент видео.'],
])('no batch is made of what can’t be one (%#)', (segments, failure) => {
  expect(() => encodeMediaV2Segments(id, segments)).toThrow(failure);
});
