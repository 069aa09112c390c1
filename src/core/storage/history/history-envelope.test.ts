import { expect, test } from 'vitest';
import { isAbortError } from '@/basics/abort';
import { makeIdentity } from '@/core/crypto/identity';
import { decryptLocal, encryptLocal } from '@/core/crypto/local-sealing';
import { randomBytes } from '@/platform/random';
import {
  localContentLayoutKey,
  localHistoryKind,
  localHistoryPrefixes,
  migrateHistoryRecord,
  readLocalHistory,
  readLocalHistoryAsync,
  writeLocalHistory,
  writeLocalHistoryAsync,
} from './history-envelope';
import { decryptLocalAsync, encryptLocalAsync } from './large-history-crypto';

const identity = makeIdentity(randomBytes);
const owner = identity.publicKey;
const peer = makeIdentity(randomBytes).publicKey;
const personal = `roda.history.v1:${owner}:${peer}:vps-relay`;
const group = `roda.group-history.v1:${owner}:${'a'.repeat(32)}:${'b'.repeat(32)}`;
const letters = `roda.social-letters.v1:${owner}`;
const UNREADABLE = 'Не удалось прочитать локальную историю. Данные сохранены.';

const write = (key: string, value: unknown) => writeLocalHistory(key, value, identity, randomBytes);
const read = (key: string, text: string) => readLocalHistory(key, text, identity);
const message = (id: string, more: object = {}) => ({ id, from: 'me', text: `Сообщение ${id}`, ...more });

/** Changes a stored envelope behind its owner's back. */
function edit(text: string, change: (envelope: { value: never; [member: string]: unknown }) => void): string {
  const envelope = JSON.parse(text);
  change(envelope);
  return JSON.stringify(envelope);
}

test.each([
  [personal, 'personal'],
  [`${personal}:outbox:1`, undefined],
  [personal.replace(owner, peer), undefined],
  [`${personal}\n`, undefined],
  [group, 'group'],
  [letters, 'social'],
  [`${letters}:x`, undefined],
])('%s holds a history of the kind %s', (key, kind) => {
  expect(localHistoryKind(key, owner)).toBe(kind);
});

test('a history without keys is stored plain', () => {
  const value = [message('1', { payloadKey: null }), message('2')];
  expect(write(personal, value)).toBe(
    `{"v":1,"kind":"rivu-local-history-plain","owner":"${owner}","storageKey":"${personal}","value":${JSON.stringify(value)}}`,
  );
});

test('keys are sealed, and come back to their places', async () => {
  const planted = JSON.parse('{"__proto__":{"historyKey":"geheim"},"constructor":1}');
  const cases: [string, unknown][] = [
    [personal, [message('1'), message('2', { secureMedia: { key: 'geheim' }, text: 'danach' })]],
    [personal, [message('1', { nested: [planted] })]],
    [letters, [{ ...message('1'), from: 'peer', author: peer, story: { payloadKey: 'geheim' } }]],
    [group, { controls: ['geheim'], messages: [message('1', { secretKey: 'geheim', controls: [1] })], more: 1 }],
    [group, { controls: [], messages: [] }],
  ];
  for (const [key, value] of cases) {
    const before = JSON.stringify(value);
    const text = write(key, value);
    expect(text).not.toContain('geheim');
    expect(JSON.stringify(read(key, text))).toBe(before);
    expect(JSON.stringify(value)).toBe(before);
    expect(migrateHistoryRecord(key, text, identity, randomBytes)).toBe(text);

    const written = await writeLocalHistoryAsync(key, value, { ...identity }, randomBytes, encryptLocalAsync);
    const opened = await readLocalHistoryAsync(key, written, identity, decryptLocalAsync);
    expect(JSON.stringify(opened)).toBe(before);
  }
});

test('the sealed part keeps its text as long as its keys stay the same', () => {
  const secretsOf = (value: unknown) => JSON.parse(write(personal, value)).secrets;
  const history = [message('1', { secureMedia: { key: 1 } })];
  const secrets = secretsOf(history);
  expect(secretsOf([...history, message('2')])).toBe(secrets);
  expect(secretsOf([message('1', { secureMedia: { key: 2 } })])).not.toBe(secrets);
});

test('a stored history that was tampered with is refused', () => {
  const value = [message('1', { secureMedia: 1 }), message('2', { secureMedia: null })];
  const text = write(personal, value);
  const other = write(personal, [message('1', { secureMedia: 1 }), message('3', { secureMedia: 3 })]);
  const sealed = (record: object) => encryptLocal(record, identity, randomBytes);
  const secrets = { v: 1, kind: 'rivu-local-history-secrets', owner, storageKey: personal };
  const anchor = '["me","","1"]';
  const row = { path: [0, 'secureMedia'], anchor, value: 1 };
  const tampered = [
    'no json',
    edit(text, envelope => Object.assign(envelope.value[0], { secretKey: 'x' })),
    edit(text, envelope => (envelope.value as unknown[]).reverse()),
    edit(text, envelope => Object.assign(envelope, { extra: 1 })),
    edit(text, envelope => Object.assign(envelope, { storageKey: letters })),
    edit(text, envelope => Object.assign(envelope, { value: {} })),
    edit(text, envelope => Object.assign(envelope, { secrets: JSON.parse(other).secrets })),
    ...[
      [row, row],
      [{ ...row, anchor: undefined }],
      [{ ...row, path: [] }],
      [{ ...row, path: [0, 'text'] }],
      [{ ...row, path: [0, '__proto__', 'secureMedia'] }],
      [{ ...row, path: [0, 'toString'] }],
      [{ ...row, path: [7, 'secureMedia'] }],
      [{ ...row, extra: 1 }],
    ].map(rows => edit(text, envelope => Object.assign(envelope, { secrets: sealed({ ...secrets, rows }) }))),
    edit(text, envelope => Object.assign(envelope, { secrets: sealed({ ...secrets, owner: peer, rows: [row] }) })),
  ];
  for (const stored of tampered) expect(() => read(personal, stored)).toThrow(UNREADABLE);
  expect(() => read(`${personal}:outbox:1`, text)).toThrow(UNREADABLE);
});

test('nothing is written that could not be read again', () => {
  const nest = (depth: number, inner: unknown): unknown => (depth === 0 ? inner : { in: nest(depth - 1, inner) });
  const refused: [string, unknown][] = [
    [personal, {}],
    [group, { messages: {} }],
    [personal, [{ from: 'me', secureMedia: 1 }]],
    [personal, [message('1', { deep: nest(63, 1) })]],
    [personal, [message('1', { deep: nest(62, { secretKey: 1 }) })]],
    [personal, [message('1', { ['n'.repeat(257)]: { secretKey: 1 } })]],
    [letters, Array.from({ length: 20_001 }, (_, index) => message(`${index}`, { secretKey: 1 }))],
    [letters, [message('1', { list: Array(400_000).fill(0) })]],
  ];
  for (const [key, value] of refused) expect(() => write(key, value)).toThrow(UNREADABLE);
  const long = Array.from({ length: 20_001 }, (_, index) =>
    message(`${index}`, { secretKey: 1, list: Array(20).fill(0) }),
  );
  expect(read(personal, write(personal, long))).toEqual(long);
  expect(read(group, write(group, { messages: long }))).toEqual({ messages: long });
});

test('the older form is read, and turned into the present one', () => {
  const value = [message('1', { secureMedia: 1 })];
  const older = encryptLocal(value, identity, randomBytes);
  expect(read(personal, older)).toEqual(value);
  const text = migrateHistoryRecord(personal, older, identity, randomBytes);
  expect(text).toMatch(/^\{"v":1,"kind":"rivu-local-history-plain",/);
  expect(read(personal, text)).toEqual(value);
  expect(migrateHistoryRecord(`${personal}:outbox:1`, older, identity, randomBytes)).toBe(older);
});

test('an abort while the keys are being opened or sealed ends the call', async () => {
  const value = [message('1', { secureMedia: 'other' })];
  const control = new AbortController();
  const open = async (text: string) => {
    control.abort();
    return decryptLocal(text, identity);
  };
  const reading = readLocalHistoryAsync(personal, write(personal, value), identity, open, control.signal);
  await expect(reading).rejects.toSatisfy(isAbortError);
  const seal = async () => '';
  const writing = writeLocalHistoryAsync(personal, value, identity, randomBytes, seal, control.signal);
  await expect(writing).rejects.toThrow('Операция отменена.');
});

test('keys are made for whole owners only', () => {
  expect(localHistoryPrefixes(owner)).toHaveLength(3);
  expect(() => localHistoryPrefixes('x')).toThrow(UNREADABLE);
  expect(() => localContentLayoutKey('0'.repeat(64))).toThrow('Неверный профиль.');
});
