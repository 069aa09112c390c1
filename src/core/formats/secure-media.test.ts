/*
 * Follows a file of a secure chat from its description under a fresh key, through sealing and
 * opening its parts, to the check of the joined bytes. Parts go both through the built-in sealing
 * and through a `MediaCipher`, whose boxes must be interchangeable. Each refusal is expected with
 * the same message.
 */
import { expect, test } from 'vitest';
import { digestFile, hex } from '@/core/crypto/codecs';
import { secureMediaCipher } from '@/core/crypto/group-media-cipher';
import { randomBytes } from '@/platform/random';
import {
  createSecureMedia,
  openSecureMediaPart,
  parseSecureMedia,
  SECURE_MEDIA_PART_BYTES,
  sealSecureMediaPart,
  verifySecureMedia,
} from './secure-media';

const REFUSED = 'Не удалось проверить защищённый медиафайл.';
const fields = { id: 'a1'.repeat(16), room: 'b2'.repeat(32), senderDevice: 'c3'.repeat(16), digest: 'd4'.repeat(32) };

// No bytes still make one part, and one byte over a full part starts a second. 100 MiB fit 400
// parts of 262,144 bytes.
test.each([
  [0, 1],
  [SECURE_MEDIA_PART_BYTES, 1],
  [SECURE_MEDIA_PART_BYTES + 1, 2],
  [100 * 2 ** 20, 400],
])('a file of %d bytes has %d parts', (bytes, parts) => {
  const media = createSecureMedia({ ...fields, bytes }, randomBytes);
  expect(media.parts).toBe(parts);
  expect(() => parseSecureMedia({ ...media, parts: parts + 1 })).toThrow(REFUSED);
});

test('a file goes through both ciphers and is the same at the other end', async () => {
  const file = randomBytes(SECURE_MEDIA_PART_BYTES + 1);
  const media = createSecureMedia({ ...fields, bytes: file.length, digest: await digestFile(file) }, randomBytes);
  const parts = [file.subarray(0, SECURE_MEDIA_PART_BYTES), file.subarray(SECURE_MEDIA_PART_BYTES)];
  // Part 0 is sealed without the cipher and opened with it, part 1 the other way round.
  const own = await sealSecureMediaPart(media, 0, parts[0]!, randomBytes);
  const native = await sealSecureMediaPart(media, 1, parts[1]!, randomBytes, secureMediaCipher);
  const opened = [
    await openSecureMediaPart(media, 0, own, secureMediaCipher),
    await openSecureMediaPart(media, 1, native),
  ];
  expect(opened.map(part => hex(part))).toEqual(parts.map(part => hex(part)));
  await verifySecureMedia(media, file, digestFile);
  // The length stays the same, so only the digest can refuse the file.
  file[7]! ^= 1;
  await expect(verifySecureMedia(media, file, digestFile)).rejects.toThrow(REFUSED);
});

test('an empty file has one empty part', async () => {
  const media = createSecureMedia({ ...fields, bytes: 0 }, randomBytes);
  const box = await sealSecureMediaPart(media, 0, new Uint8Array(), randomBytes);
  expect(await openSecureMediaPart(media, 0, box)).toEqual(new Uint8Array());
});

test('a part opens only in its own place', async () => {
  const bytes = SECURE_MEDIA_PART_BYTES * 2;
  const media = createSecureMedia({ ...fields, bytes }, randomBytes);
  const part = randomBytes(SECURE_MEDIA_PART_BYTES);
  const box = await sealSecureMediaPart(media, 0, part, randomBytes);
  // Exchanges the last byte for a different one, so the box keeps its length and hex form and
  // fails in decryption.
  const damaged = { ...box, ciphertext: box.ciphertext.replace(/..$/, last => (last === '00' ? '01' : '00')) };
  // Index 2 is out of range and fails before decryption. For index 1 and for the other id the key
  // still fits, and the head inside the box refuses them.
  for (const open of [
    () => openSecureMediaPart(media, 1, box),
    () => openSecureMediaPart(media, 2, box),
    () => openSecureMediaPart({ ...media, id: 'ee'.repeat(16) }, 0, box),
    () => openSecureMediaPart(media, 0, damaged),
    () => openSecureMediaPart(media, 0, { nonce: box.nonce }),
    () => sealSecureMediaPart(media, 0, part.subarray(1), randomBytes),
  ]) {
    await expect(open()).rejects.toThrow(REFUSED);
  }
});

// One byte needs four characters: `AA` is too short, `AAA=` decodes to two bytes, and `AB==`
// leaves set bits after its only byte.
test.each(['AB==', 'AA=A', 'AA', 'AAA=', 5, null])('a clear part with the base64 %s is refused', async base64 => {
  const media = createSecureMedia({ ...fields, bytes: 1 }, randomBytes);
  const cipher = {
    seal: secureMediaCipher.seal,
    // The head is right for part 0 of 1, so only the last member can cause the refusal.
    open: async () => [3, fields.room, fields.id, fields.senderDevice, 0, 1, base64],
  };
  const box = await sealSecureMediaPart(media, 0, new Uint8Array(1), randomBytes);
  await expect(openSecureMediaPart(media, 0, box, cipher)).rejects.toThrow(REFUSED);
});
