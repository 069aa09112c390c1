/*
 * Builds a small profile in memory, with real keys and really sealed records, and reads it back as
 * a copy. The refusals each change one thing in that valid copy, so that the text of the failure
 * shows which check stopped it. Messages waiting to be sent are also opened directly, outside a
 * copy.
 */
import { expect, test } from 'vitest';
import { makeIdentity } from '@/core/crypto/identity';
import { encryptLocal } from '@/core/crypto/local-sealing';
import { type PeerPacketType, seal } from '@/core/crypto/sealed-packets';
import { VOICE_MAX_BYTES } from '@/core/formats/voice-message';
import { randomBytes } from '@/platform/random';
import { inspectOutgoingEnvelope } from './outgoing-envelope';
import { assertStandaloneProfile, inspectProfileCopy, profileCopyPrefix } from './profile-copy';

const identity = makeIdentity(randomBytes);
const other = makeIdentity(randomBytes);
const owner = identity.publicKey;
const peer = other.publicKey;
/**
 * Stands both in the key of the outbox record and inside the packet; reading compares the two, so
 * they must stay equal.
 */
const id = '1'.repeat(32);
const sealed = (value: unknown, by = identity) => encryptLocal(value, by, randomBytes);
const packet = (from = identity, to = peer, data: object = {}, type: PeerPacketType = 'text') =>
  JSON.stringify(
    seal(
      { v: 1, id, from: from.publicKey, to, mode: 'vps-relay', time: 1, type, data: { ...data } },
      from,
      randomBytes,
    ),
  );

const settings = JSON.stringify({ version: 1, displayName: 'Anna', mode: 'vps-relay' });
const chat = `roda.history.v1:${owner}:${peer}:vps-relay`;
const ledger = `roda.security-events.v3:${owner}`;
/**
 * The contacts are empty objects because only their count is read: two of them give `contacts` 2.
 */
const records: [string, string][] = [
  ['roda.preferences.v1', settings],
  [`roda.contacts.v1:${owner}`, sealed([{}, {}])],
  [chat, sealed([])],
  [`${chat}:outbox:${id}`, packet()],
  [ledger, sealed({})],
];
/**
 * `more` is spread last, so it replaces `v` or `identity` of an otherwise valid copy.
 */
const copyOf = (values: [string, string][], more: object = {}) =>
  profileCopyPrefix + JSON.stringify({ v: 1, identity, values, ...more });
const inspect = (text: string) => inspectProfileCopy(text, () => []);

test('a copy tells whose it is, once each of its records was read', () => {
  const { name, contacts, copy } = inspect(copyOf(records));
  expect([name, contacts, copy.values]).toEqual(['Anna', 2, records]);
  assertStandaloneProfile(copy, () => []);
  // One entry from the ledger is enough to refuse; the empty list above lets the same copy pass.
  expect(() => assertStandaloneProfile(copy, () => [{}])).toThrow('отдельные защищённые архивы');
});

const damaged = 'Копия профиля повреждена.';
// JSON allows spaces at the end, so the padded copy fails by its length alone, one character above
// the limit. The last row drops the settings, which is noticed only after all other records were
// read.
test.each<[string, string, string]>([
  ['without its mark', copyOf(records).slice(1), 'Личная копия профиля не найдена.'],
  ['that is too long', copyOf(records).padEnd(4_000_001), 'Личная копия профиля не найдена.'],
  ['with the keys of two people', copyOf(records, { identity: { ...identity, publicKey: peer } }), 'Ключ устройства'],
  ['of another version', copyOf(records, { v: 2 }), damaged],
  ['with a record of somebody else', copyOf([...records, [`roda.contacts.v1:${peer}`, sealed([])]]), damaged],
  ['with a page of a history', copyOf([...records, [`${chat}:history-page:${peer}`, sealed([])]]), damaged],
  ['with a record twice', copyOf([...records, records[0]!]), 'Копия содержит повторяющиеся записи.'],
  ['sealed by another key', copyOf([[chat, sealed([], other)], ...records.slice(0, 1)]), 'Не удалось прочитать'],
  ['without a name', copyOf(records.slice(1)), 'В копии отсутствует имя профиля.'],
])('a copy %s is refused', (_, text, failure) => {
  expect(() => inspect(text)).toThrow(failure);
});

test('what waits to be sent is known by who sealed it, and to whom', () => {
  const open = (text: string) => inspectOutgoingEnvelope(text, identity, peer, id);
  // Base64 takes 4 characters for 3 bytes, so this is the largest voice message, and its sealed
  // form must still fit the limit of the ciphertext.
  const voice = packet(identity, peer, { base64: 'A'.repeat((VOICE_MAX_BYTES * 4) / 3) }, 'voice');
  expect(open(voice).type).toBe('voice');
  expect(() => open(packet(other, owner))).toThrow('Очередь относится к другому профилю.');
  // Sealed by the other person to themselves, it can't be opened with these keys, so its names are
  // never compared.
  expect(() => open(packet(other, other.publicKey))).toThrow('Не удалось проверить очередь отправки.');
  expect(() => open('{"nonce":"","ciphertext":""}')).toThrow('Повреждена очередь отправки.');
});
