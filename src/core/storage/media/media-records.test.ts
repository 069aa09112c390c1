/*
 * Checks which store a key belongs to, whether its value counts as a media record, and which text
 * is stored for it. Keys are built around an identity made once for the run, and one part is
 * followed from sealed and from plain text to the same plain record. The last cases hold the
 * reader to its two ways of refusing: null for a text of another sort, an error for a damaged or
 * misowned record.
 */
import { expect, test } from 'vitest';
import { makeIdentity } from '@/core/crypto/identity';
import { encryptLocal } from '@/core/crypto/local-sealing';
import { randomBytes } from '@/platform/random';
import {
  canonicalLocalMediaRecord,
  encodePlainMedia,
  isPlainMediaContentKey,
  mediaBlobNamespaceForKey,
  readPlainMedia,
} from './media-records';

const identity = makeIdentity(randomBytes);
const owner = identity.publicKey;
const peer = 'c'.repeat(64);
const id = '1'.repeat(32);
const file = `file:${owner}:${peer}:peer:${id}:part:`;
const voice = `${owner}:${peer}:me:${id}`;
const group = `group-file:${owner}:${id}:${id}:${peer}:${id}:`;
const part = { index: 7, base64: 'AAAA' };
const DAMAGED = 'Повреждены локальные данные медиа.';

// The attachment store is picked by prefix, but media needs the full key form. So part numbers 07
// and 10000 still go to the attachment store, though the form takes one to four digits without a
// leading zero.
test.each([
  [`${file}7`, 'attachment', true],
  [`${file}07`, 'attachment', false],
  [`${file}10000`, 'attachment', false],
  [`${group}part:0`, 'attachment', true],
  [`${group}voice`, 'attachment', true],
  [`file:${owner}:${peer}:${'d'.repeat(64)}:${id}:part:0`, 'attachment', false],
  [`roda.secure-staged.v3:${owner}:payload:${peer}`, 'attachment', false],
  [`roda.secure-staged.v3:${owner}:index`, null, false],
  [voice, 'voice', true],
  [`${voice}\n`, null, false],
  [`${file}7\0`, null, false],
  [`roda.history.v1:${owner}:${peer}:vps-relay:outbox:${id}`, 'voice', false],
  [`roda.history.v1:${owner}:${peer}:vps-relay`, null, false],
  [`${peer}:${owner}:me:${id}`, null, false],
])('%j goes to %s; its value is media: %s', (key, namespace, isMedia) => {
  expect(mediaBlobNamespaceForKey(key, owner)).toBe(namespace);
  expect(isPlainMediaContentKey(key, owner)).toBe(isMedia);
});

test('a value has one stored text, whether it was sealed or plain', () => {
  const plain = `{"v":1,"kind":"rivu-local-media-plain","owner":"${owner}","value":{"index":7,"base64":"AAAA"}}`;
  // The fields are sealed in the other order. checkedMediaValue rebuilds the object with index
  // first, so the JSON still equals the plain text.
  const sealed = encryptLocal({ base64: 'AAAA', index: 7 }, identity, randomBytes);
  expect(canonicalLocalMediaRecord(`${file}7`, sealed, identity)).toBe(plain);
  expect(canonicalLocalMediaRecord(`${file}7`, plain, identity)).toBe(plain);
  expect(canonicalLocalMediaRecord('roda.preferences.v1', sealed, identity)).toBe(sealed);
  // The first value has index 7 under a key ending in 8; the second has the fields of a voice
  // message and so no index to compare.
  const wrongPlaces: [string, unknown][] = [
    [`${file}8`, part],
    [`${file}7`, { mime: 'audio/ogg', duration: 1, bytes: 3, base64: 'AAAA' }],
  ];
  for (const [key, value] of wrongPlaces) {
    const text = encryptLocal(value, identity, randomBytes);
    expect(() => canonicalLocalMediaRecord(key, text, identity)).toThrow('Повреждённый фрагмент файла.');
  }
});

test.each([
  { index: 400, base64: '' },
  { index: 0, base64: 'A' },
  { index: 0, base64: 'A===' },
  { index: 0, base64: 'A'.repeat(349_528) },
  { index: 0, base64: '', more: 1 },
  { index: '0', base64: '' },
])('a damaged part is refused %#', value => {
  // Written by hand, because encodePlainMedia would itself throw on these values before the reader
  // saw them.
  const record = JSON.stringify({ v: 1, kind: 'rivu-local-media-plain', owner, value });
  expect(() => readPlainMedia(record, owner)).toThrow(DAMAGED);
});

test('a record is told from other texts, and from that of another owner', () => {
  // 349,528 characters with two of padding hold 87,382 × 3 − 2 = 262,144 bytes and pass; the same
  // length unpadded holds 262,146 and is refused above.
  const largest = { index: 399, base64: `${'A'.repeat(349_526)}==` };
  expect(readPlainMedia(encodePlainMedia(largest, owner), owner)).toEqual({ value: largest });
  // On null, localMediaValue goes on to open the text as a sealed one.
  for (const text of ['', '[]', 'null', '{"nonce":"00"}']) expect(readPlainMedia(text, owner)).toBeNull();
  expect(() => readPlainMedia(encodePlainMedia(part, peer), owner)).toThrow(DAMAGED);
});
