/*
 * Checks that a story manifest and its file parts open only under the right conditions. One
 * manifest, shared by both tests, is sealed by `anna` for `boris`; its `key` then seals a part by
 * itself, without either identity. The refusal cases seal their packets directly, so that the
 * encryption holds and only the checks after opening can refuse them.
 */
import { expect, test } from 'vitest';
import { FILE_PART_BYTES } from '@/core/formats/attachment-limits';
import { STATUS_STORY_DURATION_MS } from '@/core/formats/special-content';
import { randomBytes } from '@/platform/random';
import { hex } from './codecs';
import { makeIdentity } from './identity';
import { seal } from './sealed-packets';
import { decryptStoryPart, encryptStoryPart, unwrapStory, wrapStory } from './story-packets';

const [anna, boris] = [makeIdentity(randomBytes), makeIdentity(randomBytes)];
const id = 'a'.repeat(32);
const createdAt = Date.now();
const manifest = {
  story: { id, createdAt, expiresAt: createdAt + STATUS_STORY_DURATION_MS },
  meta: { name: 'a.jpg', mime: 'image/jpeg', bytes: 5, parts: 1, digest: 'd'.repeat(64), kind: 'image' as const },
  key: 'c'.repeat(64),
};

test('a viewer opens what was sealed for them, and nothing else', () => {
  const sealed = wrapStory(manifest, anna, boris.publicKey, randomBytes);
  // The surplus `createdAt` beside the box does no harm: `unwrapStory` hands only `nonce` and
  // `ciphertext` to `open`.
  expect(unwrapStory({ ...sealed, ...{ createdAt } }, boris, anna.publicKey, id)).toEqual(manifest);
  expect(() => unwrapStory(sealed, boris, anna.publicKey, 'b'.repeat(32))).toThrow('Повреждённая история.');
  expect(() => unwrapStory(sealed, boris, boris.publicKey, id)).toThrow('Проверка подлинности');

  const said = (data: object, type: 'attachment' | 'text' = 'attachment') => {
    const packet = { v: 1 as const, id, from: anna.publicKey, to: boris.publicKey, mode: 'vps-relay' as const };
    return seal(
      { ...packet, time: 1, type, data: { format: 'roda-server-story-v1', ...manifest, ...data } },
      anna,
      randomBytes,
    );
  };
  // The video has 20 × 1,048,576 + 1 = 20,971,521 bytes, thus 81 parts. `parseAttachment` accepts
  // that, since videos may have 100 MiB, so the refusal comes from the lower bound for stories.
  const refused: [ReturnType<typeof said>, string][] = [
    [said({ key: 'C'.repeat(64) }), 'Повреждённая история.'],
    [said({}, 'text'), 'Повреждённая история.'],
    [said({ format: 'other' }), 'Повреждённая история.'],
    [said({ meta: { ...manifest.meta, kind: 'file' } }), 'Повреждённая история.'],
    [
      said({ meta: { ...manifest.meta, kind: 'video', mime: 'video/mp4', bytes: 20 * 2 ** 20 + 1, parts: 81 } }),
      'Повреждённая',
    ],
    [said({ story: { ...manifest.story, createdAt: 1 } }), 'Неверный статус.'],
  ];
  for (const [box, reason] of refused) expect(() => unwrapStory(box, boris, anna.publicKey, id)).toThrow(reason);
});

test('a part opens with its key and length alone', () => {
  const full = randomBytes(FILE_PART_BYTES);
  const sealed = encryptStoryPart(full, manifest.key, randomBytes);
  // 262,144 bytes and 16 more make 262,160; that is 87,387 groups of three, the last one padded,
  // at four characters each.
  expect(sealed.ciphertext).toHaveLength(349_548);
  expect(hex(decryptStoryPart(sealed, manifest.key, FILE_PART_BYTES))).toBe(hex(full));
  // The key is right here and decryption succeeds; the length alone is wrong, and it gives the
  // same message as a wrong key.
  expect(() => decryptStoryPart(sealed, manifest.key, 1)).toThrow('Проверка подлинности истории не пройдена.');
  expect(() => decryptStoryPart(sealed, 'e'.repeat(64), FILE_PART_BYTES)).toThrow('Проверка подлинности');
  for (const part of [
    { ...sealed, ciphertext: `${sealed.ciphertext}A` },
    { ...sealed, nonce: sealed.nonce.toUpperCase().replace('0', 'A') },
    undefined,
  ]) {
    // These fail before any decryption: one character above the longest part, a nonce in upper
    // case, and no record at all.
    expect(() => decryptStoryPart(part, manifest.key, FILE_PART_BYTES)).toThrow('Повреждённый фрагмент истории.');
  }
});
