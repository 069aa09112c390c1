import { expect, test } from 'vitest';
import { makeIdentity } from '@/core/crypto/identity';
import { createMemoryStore } from '@/platform/key-value-store.memory';
import { randomBytes } from '@/platform/random';
import { endGroupHistory, readGroupHistory, type StoredGroupHistory, writeGroupHistory } from './group-history';
import { readLocalHistory } from './history-envelope';

const identity = makeIdentity(randomBytes);
const key = `roda.group-history.v1:${identity.publicKey}:${'a'.repeat(32)}:${'b'.repeat(32)}`;

type Value = { messages: readonly object[]; archiveControls?: readonly object[]; [more: string]: unknown };

function diskOf(store: ReturnType<typeof createMemoryStore>) {
  return {
    getMany: async (keys: readonly string[]) => (await store.multiGet(keys)).map(([, text]) => text),
    keys: store.getKeys,
    write: store.write,
  };
}
const read = (store: ReturnType<typeof createMemoryStore>) =>
  readGroupHistory<Value>(key, diskOf(store), identity, value => (value ?? { messages: [] }) as Value);

const message = (id: number, more: object = {}) => ({ id: `${id}`, from: 'me', author: 'a', text: `№ ${id}`, ...more });
const keyed = (id: number) => message(id, { remote: { payloadKey: `Schlüssel ${id}`, seq: id } });
const many = Array.from({ length: 450 }, (_, id) => (id % 3 ? keyed(id) : message(id)));
const controls = Array.from({ length: 70 }, (_, seq) => ({ seq, data: { emoji: '👍' } }));
const [one, two, three, ...rest] = many as [object, object, object, ...object[]];
const record = { messages: many, controls: [{ payloadKey: 'geheim' }], muted: false, archiveControls: controls };
const more = Array.from({ length: 9 }, (_, id) => keyed(900 + id));
const steps: [string, Value][] = [
  ['a new message', { ...record, messages: [...many, more[0]!] }],
  ['a change of it', { ...record, messages: [...many, { ...more[0]!, readAt: 7 }] }],
  ['many of them', { ...record, messages: [...many, ...more] }],
  ['messages in between', { ...record, messages: [keyed(901), one, keyed(902), three, ...rest], muted: true }],
  ['another order', { ...record, messages: [three, two, keyed(903), one, ...rest], archiveControls: [] }],
  ['few messages', { messages: [one, two], controls: [], muted: false, history: { initialized: true } }],
  ['none', { messages: [], controls: [], muted: false }],
];

test('every change is stored as it is, in the pages that it touches', async () => {
  const store = createMemoryStore();
  let stored = (await writeGroupHistory(
    key,
    diskOf(store),
    identity,
    await read(store),
    record,
  )) as StoredGroupHistory<Value>;
  for (const [name, value] of steps) {
    let writes = 0;
    store.beforeWrite = () => writes++;
    stored = (await writeGroupHistory(key, diskOf(store), identity, stored, value))!;
    expect([name, (await read(store)).value]).toEqual([name, value]);
    if (name === 'a new message' || name === 'a change of it') expect(writes).toBe(1);
    // A page comes, the list of pages changes, a page goes.
    if (name === 'many of them') expect(writes).toBe(3);
    expect([...store.entries.values()].join()).not.toMatch(/Schlüssel|geheim/);
  }
  // A short history is the one text that others know.
  expect(store.entries.size).toBe(1);
  expect(readLocalHistory(key, store.entries.get(key)!, identity)).toEqual(stored.value);
});

test('what comes into a young chat of very many people is stored without all that was said before', async () => {
  const store = createMemoryStore();
  const recipients = Array.from({ length: 200 }, (_, place) => `${place}`.padStart(64, '0'));
  const messages = Array.from({ length: 31 }, (_, id) => message(id, { recipients }));
  const young = { messages: messages.slice(0, -1) };
  const stored = (await writeGroupHistory<Value>(key, diskOf(store), identity, await read(store), young))!;
  const before = new Set(store.entries.values());
  await writeGroupHistory<Value>(key, diskOf(store), identity, stored, { messages });
  const written = [...store.entries.values()].filter(text => !before.has(text)).join('');
  expect(written.length).toBeLessThan(6 * JSON.stringify(messages[0]).length);
});

test('a killed app leaves the old history or the new one, and no page for good', async () => {
  const store = createMemoryStore();
  await writeGroupHistory(key, diskOf(store), identity, await read(store), record);
  const before = new Map(store.entries);
  const next: Value = { ...record, messages: [...many, ...more] };
  for (let landed = 0; ; landed++) {
    const killed = createMemoryStore(new Map(before));
    let writes = 0;
    killed.beforeWrite = () => {
      if (++writes > landed) throw new Error('Killed');
    };
    await writeGroupHistory(key, diskOf(killed), identity, await read(killed), next).catch(() => {});
    const after = createMemoryStore(killed.entries);
    const found = await read(after);
    expect([record.messages.length, next.messages.length]).toContain(found.value.messages.length);
    const last = (await writeGroupHistory(key, diskOf(after), identity, found, { ...found.value, muted: true }))!;
    const pages = [...last.pages.values()].flat().length;
    expect(after.entries.size).toBe(pages + 1);
    if (writes <= landed) break;
  }
});

test('nothing is written over what somebody else has stored, and nothing stays of an ended history', async () => {
  const store = createMemoryStore();
  const first = await read(store);
  const stored = (await writeGroupHistory(key, diskOf(store), identity, first, record))!;
  expect(await writeGroupHistory(key, diskOf(store), identity, first, record)).toBeUndefined();
  expect((await read(store)).text).toBe(stored.text);
  await endGroupHistory(key, diskOf(store), identity, { messages: [] });
  expect(store.entries.size).toBe(1);
  expect((await read(store)).value).toEqual({ messages: [] });
});
