/*
 * Fixes the binary layout in which sealed file parts travel, and what its encoder and decoders
 * refuse. Parts go in with hex texts and come out as byte views, so the tests turn them back into
 * hex to compare. A reader states the file and the part numbers it expects, in order, and a reply
 * that differs is refused as a whole.
 */
import { expect, test } from 'vitest';
import { hex, unhex } from '@/core/crypto/codecs';
import {
  decodeFilePartBinaryBatchRead,
  decodeFilePartBinaryRead,
  encodeFilePartBinary,
  type SealedFilePart,
  supportsFilePartBinary,
} from './file-part-batch';

const fileId = '0123456789abcdef'.repeat(2);

function sealed(part: number, bytes = 16, byte = 'c5'): SealedFilePart {
  return { part, nonce: '0f'.repeat(24), ciphertext: byte.repeat(bytes) };
}

/** As a network stack hands it over: a view somewhere inside a larger buffer. */
function received(body: Uint8Array) {
  // Five bytes lie before the body and four after it. A decoder that forgot the offset of its view
  // would read the wrong bytes.
  const buffer = new Uint8Array(body.length + 9);
  buffer.set(body, 5);
  return buffer.subarray(5, 5 + body.length);
}

test('the layout of a batch', () => {
  // Eight fixed bytes, then the 16 of the file id. Each part follows with its number in 4 bytes,
  // the nonce in 24, the length in 4 and the ciphertext. Part 258 is written as 00000102, which
  // shows that the highest byte comes first.
  const header = `56534b5001000100${fileId}`;
  expect(hex(encodeFilePartBinary(fileId, [sealed(258)]))).toBe(
    `${header}00000102${'0f'.repeat(24)}00000010${'c5'.repeat(16)}`,
  );
});

test('parts come back as they were sent, without a copy', () => {
  // The second number is the largest that fits into four bytes.
  const parts = [sealed(7, 20), sealed(0xffff_ffff, 355_000, 'a0')];
  const body = received(encodeFilePartBinary(fileId, parts));
  const read = decodeFilePartBinaryBatchRead(body, fileId, [7, 0xffff_ffff]);
  expect(read.map(({ part, nonce, ciphertext }) => ({ part, nonce: hex(nonce), ciphertext: hex(ciphertext) }))).toEqual(
    parts,
  );
  // The ciphertext shares the memory of the reply, so changing the reply afterwards would change
  // the part too.
  expect(read[0]!.ciphertext.buffer).toBe(body.buffer);
  const single = decodeFilePartBinaryRead(received(encodeFilePartBinary(fileId, [sealed(7)])), fileId, 7);
  expect(hex(single.ciphertext)).toBe('c5'.repeat(16));
});

// The last member of a row is the number of parts allowed; without it, three are already too many.
// The ciphertexts of the four large parts come to 355,000 + 3 × 359,969 = 1,434,907 bytes.
test.each<[string, string, SealedFilePart[], (2 | 4)?]>([
  ['no part', fileId, []],
  ['three parts', fileId, [sealed(0), sealed(1), sealed(2)]],
  ['five parts of a group', fileId, [0, 1, 2, 3, 4].map(part => sealed(part)), 4],
  ['four parts above the bound', fileId, [0, 1, 2, 3].map(part => sealed(part, 355_000 + (part && 4969))), 4],
  ['the same part twice', fileId, [sealed(1), sealed(1)]],
  ['a short ciphertext', fileId, [sealed(0, 15)]],
  ['half a byte', fileId, [{ ...sealed(0), ciphertext: 'a'.repeat(33) }]],
  ['upper case', fileId, [sealed(0, 16, 'C5')]],
  ['a surplus member', fileId, [{ ...sealed(0), more: 1 } as SealedFilePart]],
  ['a part number out of range', fileId, [sealed(2 ** 32)]],
  ['no file id', '', [sealed(0)]],
])('is not encoded: %s', (_, id, parts, most) => {
  expect(() => encodeFilePartBinary(id, parts, most)).toThrow('Неверный пакет фрагментов файла.');
});

test('a damaged or foreign reply is refused whole', () => {
  const body = encodeFilePartBinary(fileId, [sealed(3), sealed(4)]);
  const refused = (reply: Uint8Array, parts = [3, 4], id = fileId) =>
    expect(() => decodeFilePartBinaryBatchRead(reply, id, parts)).toThrow('Повреждённый пакет фрагментов файла.');
  // Each shorter beginning of the reply must fail, wherever the cut falls, even right after the
  // first complete part.
  for (let length = 0; length < body.length; length++) refused(body.subarray(0, length));
  refused(new Uint8Array([...body, 0]));
  refused(body, [4, 3]);
  refused(body, [3]);
  refused(body, [3, 3]);
  refused(body, [3, 4], 'f'.repeat(32));
  // Every byte of the headers, and the lengths made huge.
  for (const at of [0, 3, 4, 5, 6, 7, 8, 23, 27, 52, 55]) {
    const changed = body.slice();
    // Bytes 8 and 23 are the ends of the file id, and 27 belongs to the first part number.
    // Flipping the top bit of byte 52 turns the length 16 into 2,147,483,664; at byte 55 it
    // becomes 144, still more than what is left.
    changed[at]! ^= 0x80;
    refused(changed);
  }
  expect(() => decodeFilePartBinaryRead(body, fileId, 3)).toThrow('Повреждённый фрагмент файла.');
  // 72 bytes are just the length of a reply with one 16-byte ciphertext, so the size alone doesn't
  // give this one away.
  expect(() => decodeFilePartBinaryRead(unhex('00'.repeat(72)), fileId, 0)).toThrow('Повреждённый фрагмент файла.');
});

test('only the exact offer counts', () => {
  const offer = { v: 1, maxParts: 2, maxBodyBytes: 720_000, format: 'rivu-parts-v1' };
  expect(supportsFilePartBinary(offer)).toBe(true);
  // A higher `maxParts` or a surplus member is refused as well: the offer is compared as a whole,
  // not read as a minimum.
  for (const other of [undefined, [offer], { ...offer, maxParts: 4 }, { ...offer, more: 1 }]) {
    expect(supportsFilePartBinary(other)).toBe(false);
  }
});
