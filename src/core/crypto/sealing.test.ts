/*
 * Checks the sealing of packets between two devices and of values kept locally, along with the
 * validation of keys and identities. One published box pins the cipher to NaCl; the other tests
 * seal with fresh random identities and then change one thing at a time. The exact error text
 * matters throughout, because it shows which stage refused: shape, authentication or content.
 */
import { expect, test } from 'vitest';
import { VOICE_MAX_CIPHER_HEX } from '@/core/formats/voice-message';
import { randomBytes } from '@/platform/random';
import { makeIdentity, validateIdentity, validatePublicKey } from './identity';
import { decryptLocal, encryptLocal, encryptLocalSerialized } from './local-sealing';
import { open, openOwnShare, type PeerPacket, parseOpenedPacket, seal } from './sealed-packets';

const anna = makeIdentity(randomBytes);
const boris = makeIdentity(randomBytes);

/**
 * The fractional time is deliberate input: a clock value need not be a whole number. The emoji
 * takes the text beyond single UTF-16 units.
 */
const packet: PeerPacket = {
  v: 1,
  id: '0'.repeat(32),
  from: anna.publicKey,
  to: boris.publicKey,
  mode: 'vps-relay',
  time: 1.5,
  type: 'text',
  data: { text: 'Привет 👋' },
};

// The box that NaCl publishes with its own tests.
const published = {
  alicePublic: '8520f0098930a754748b7ddcb43ef75a0dbf3a0d26381af4eba4a98eaa9b4e6a',
  bobSecret: '5dab087e624a8a4b79e17f8b83800ee66f3bb1292618b6fd1c2f8b27ff88e0eb',
  bobPublic: 'de9edb7d7b7dc1b4d35b61c2ece435373f8343c85b78674dadfc7e146f882b4f',
  sharedKey: '1b27556473e985d462cd51197a9a46c76009549eac6474f206c4ee0844f68389',
  box: {
    nonce: '69696ee955b62b73cd62bda875fc73d68219e0036b7a0b37',
    ciphertext:
      'f3ffc7703f9400e52a7dfb4b3d3305d98e993b9f48681273c29650ba32fc76ce48332ea7164d96a4476fb8c531a1186a' +
      'c0dfc17c98dce87b4da7f011ec48c97271d2c20f9b928fe2270d6fb863d51738b48eeee314a7cc8ab932164548e526ae' +
      '90224368517acfeabd6bb3732bc0e9da99832b61ca01b6de56244a9e88d5f9b37973f622a43d14a6599b1f654cb45a74e355a5',
  },
};

test('the published NaCl box authenticates, with its keys and with the key they share', () => {
  const { alicePublic, bobSecret, bobPublic, sharedKey, box } = published;
  // The shared key stands in as the history key, so `decryptLocal` can open the same box without
  // deriving anything. A failed authentication would raise a plain Error instead of the
  // SyntaxError expected below.
  const bob = validateIdentity({ publicKey: bobPublic, secretKey: bobSecret, historyKey: sharedKey });
  // Its content is no JSON: a reader that gets as far as that has opened it.
  expect(() => open(box, bob, alicePublic)).toThrow(SyntaxError);
  expect(() => openOwnShare(box, bob, alicePublic)).toThrow(SyntaxError);
  expect(() => decryptLocal(JSON.stringify(box), bob)).toThrow(SyntaxError);
});

test('a packet reaches its recipient and can be read back by its sender, by nobody else', () => {
  const box = seal(packet, anna, randomBytes);
  expect(open(box, boris, anna.publicKey)).toEqual(packet);
  expect(openOwnShare(box, anna, boris.publicKey)).toEqual(packet);
  // Decryption succeeds here, since a pair has the same key from both sides; the swapped `from`
  // and `to` are what refuse the packet.
  expect(() => open(box, anna, boris.publicKey)).toThrow('Неверное содержимое конверта.');

  const stranger = makeIdentity(randomBytes);
  const refused = 'Проверка подлинности сообщения не пройдена. Сверьте ключи.';
  expect(() => open(box, stranger, anna.publicKey)).toThrow(refused);
  expect(() => open(box, boris, stranger.publicKey)).toThrow(refused);
  // The replacement always differs from the last digit, so exactly one hex digit of the box
  // changes.
  const forged = { ...box, ciphertext: box.ciphertext.replace(/.$/, last => (last === '0' ? '1' : '0')) };
  expect(() => open(forged, boris, anna.publicKey)).toThrow(refused);
  // One byte is shorter than the 16-byte authenticator. The shape check sets no lower limit, so
  // the refusal comes from decryption.
  expect(() => open({ ...box, ciphertext: 'ab' }, boris, anna.publicKey)).toThrow(refused);
});

test('an identity that changes its key no longer uses what was derived for the old one', () => {
  const changing = { ...anna };
  const box = seal(packet, changing, randomBytes);
  // Assigning in place keeps the object under which `seal` has just cached a key. The cache must
  // notice the new `secretKey`, or the old key would still open the box.
  Object.assign(changing, makeIdentity(randomBytes));
  expect(() => openOwnShare(box, changing, boris.publicKey)).toThrow('Проверка подлинности');
});

test('a packet under another name is not sealed, and takes no randomness', () => {
  // If the nonce were drawn before the sender check, 'drawn' would surface instead of the expected
  // message.
  const unused = () => {
    throw new Error('drawn');
  };
  expect(() => seal({ ...packet, from: boris.publicKey }, anna, unused)).toThrow('Неверный отправитель.');
});

// Both readers apply the same shape check but word its failure differently. The third row is one
// digit over the longest ciphertext allowed.
test.each([
  [null, 'Повреждённый конверт.', 'Неверное содержимое конверта.'],
  [{ nonce: 'ab', ciphertext: 'ab' }, 'Повреждённый конверт.', 'Неверное содержимое конверта.'],
  [
    { nonce: '0'.repeat(48), ciphertext: '0'.repeat(VOICE_MAX_CIPHER_HEX + 1) },
    'Повреждённый конверт.',
    'Неверное содержимое конверта.',
  ],
  [{ nonce: '0'.repeat(48), ciphertext: '' }, 'Неверный формат данных.', 'Неверный формат данных.'],
])('a malformed box %# is refused', (box, whenReceived, whenOwn) => {
  expect(() => open(box as never, boris, anna.publicKey)).toThrow(whenReceived);
  expect(() => openOwnShare(box as never, anna, boris.publicKey)).toThrow(whenOwn);
});

// Each row spoils one field of a valid packet. 8.64e15 milliseconds is the last moment a
// JavaScript Date can hold, so one more is out of range; 'toString' would pass a lookup that also
// finds inherited names.
test.each([
  { v: '1' },
  { id: 'A'.repeat(32) },
  { from: boris.publicKey },
  { to: boris.publicKey.toUpperCase() },
  { mode: 'relay' },
  { time: null },
  { time: 8.64e15 + 1 },
  { type: 'toString' },
  { data: [] },
  { data: null },
])('an opened packet with %j is refused', change => {
  expect(() => parseOpenedPacket(JSON.stringify({ ...packet, ...change }), boris, anna.publicKey)).toThrow(
    'Неверное содержимое конверта.',
  );
});

test('keys are taken as people paste them, and refused where they protect nothing', () => {
  // Case and surrounding whitespace are forgiven in a pasted key, and the normalized form is
  // returned.
  expect(validatePublicKey(` ${anna.publicKey.toUpperCase()}\n`)).toBe(anna.publicKey);
  const refused = 'Ключ собеседника должен содержать 64 шестнадцатеричных символа.';
  for (const key of ['0'.repeat(64), 'a'.repeat(63), undefined]) {
    expect(() => validatePublicKey(key as string)).toThrow(refused);
  }
  // A point of small order: every sender would share one known secret with it.
  expect(() => seal({ ...packet, to: `01${'0'.repeat(62)}` }, anna, randomBytes)).toThrow(refused);
});

// A stored identity gets no such leniency: an upper-case key counts as damage, and so does a
// public key that does not belong to the secret one.
test.each([
  undefined,
  { ...anna, publicKey: anna.publicKey.toUpperCase() },
  { ...anna, publicKey: boris.publicKey },
  { ...anna, historyKey: '' },
])('a damaged identity %# is refused', identity => {
  expect(() => validateIdentity(identity as never)).toThrow('Ключ устройства повреждён.');
});

test('local values come back for their own profile only', () => {
  // A lone surrogate has no UTF-8 form and survives only because JSON writes it as an escape. The
  // 900 euro signs take 2700 bytes, so byte length and text length differ widely.
  const value = { text: 'Письмо', list: [1, null], '': '\ud800', price: '€'.repeat(900) };
  const sealed = encryptLocal(value, anna, randomBytes);
  expect(sealed).toMatch(/^\{"nonce":"[0-9a-f]{48}","ciphertext":"[0-9a-f]+"\}$/);
  expect(decryptLocal(sealed, anna)).toEqual(value);
  expect(decryptLocal(encryptLocalSerialized(JSON.stringify(value), anna, randomBytes), anna)).toEqual(value);

  const unreadable = 'Не удалось прочитать локальную историю.';
  expect(() => decryptLocal(sealed, boris)).toThrow(unreadable);
  expect(() => decryptLocal('{"nonce":"ab","ciphertext":"ab"}', anna)).toThrow(unreadable);
  expect(() => decryptLocal('{}', anna)).toThrow('Неверный формат данных.');
  expect(() => decryptLocal('null', anna)).toThrow('Неверный формат данных.');
  // `undefined` has no JSON text, so there would be nothing to seal.
  expect(() => encryptLocal(undefined, anna, randomBytes)).toThrow('Неверный формат данных.');
});
