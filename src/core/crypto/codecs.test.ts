/*
 * Checks that the codecs give back what went in, agree with Node's `Buffer`, and refuse any text
 * that isn't in the one accepted form. The inputs are sized to cross the limits between the short
 * and the long ways of decoding.
 */
import { expect, test } from 'vitest';
import { decodeBase64, decodeUtf8, digestFile, encodeMediaBase64, encodeUtf8, hex, unhex } from './codecs';

/**
 * The array stores each number modulo 256, and as 7 is odd, every run of 256 items holds each byte
 * value once.
 */
const everyByte = Uint8Array.from({ length: 20_000 }, (_, index) => index * 7);

test('bytes come back from hex and base64, across the slices', () => {
  expect(hex(everyByte)).toBe(Buffer.from(everyByte).toString('hex'));
  expect(unhex(hex(everyByte))).toEqual(everyByte);
  // These lengths cover all paddings: none for 0 and 3, two signs for 1, one for 2 and 20000.
  for (const end of [0, 1, 2, 3, 20_000]) {
    const bytes = everyByte.subarray(0, end);
    expect(encodeMediaBase64(bytes)).toBe(Buffer.from(bytes).toString('base64'));
    expect(decodeBase64(encodeMediaBase64(bytes))).toEqual(bytes);
  }
});

/**
 * 2000 digits are past the limit of 1024, so a bad ending is also tried on the long path.
 */
const long = 'ab'.repeat(1000);
test.each(['', 'a', 'AB', 'ab\n', 'g0', '0x', 'ā0', undefined, `${long}A0`, `${long}ā0`])('%j is no hex', text => {
  expect(() => unhex(text as string)).toThrow('Неверный формат данных.');
});

// `AB==` and `AAB=` have the right shape but spare bits that aren't zero.
test.each(['AA', 'AA==AAAA', 'A===', '====', 'AAA\n', 'AB==', 'AAB=', 'AA-_', 'AAAŁ', undefined])(
  '%j is no strict base64',
  text => {
    expect(() => decodeBase64(text as string)).toThrow('Неверный формат данных.');
  },
);

test('a text keeps its byte order mark', () => {
  expect(decodeUtf8(encodeUtf8('\ufeffПривет 👩‍🚀'))).toBe('\ufeffПривет 👩‍🚀');
});

test('a view into a larger buffer is digested alone', async () => {
  const digest = 'ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad';
  expect(await digestFile(encodeUtf8('-abc-').subarray(1, 4))).toBe(digest);
  expect(await digestFile(encodeUtf8('abc').slice().buffer as ArrayBuffer)).toBe(digest);
});
