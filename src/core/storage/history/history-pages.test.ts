import { beforeEach, expect, test } from 'vitest';
import { keyValueStore } from '@/platform/key-value-store.memory';
import {
  createPageMemory,
  personalHistoryDisk,
  planPersonalHistory,
  readPersonalHistoryValue,
  writePersonalHistoryValue,
} from './history-pages';
import { type HistoryPageManifest, historyPageStorageKey, personalHistoryPageKey } from './page-format';

const owner = 'a'.repeat(64);
const peer = 'b'.repeat(64);
const key = `roda.history.v1:${owner}:${peer}:vps-relay`;

const envelope = (messages: unknown[], secrets?: string, storageKey = key) =>
  JSON.stringify({ v: 1, kind: 'rivu-local-history-plain', owner, storageKey, value: messages, secrets });
const messages = (count: number, length = 10) =>
  Array.from({ length: count }, (_, id) => ({ id, text: 'я'.repeat(length) }));
const manifest = (): HistoryPageManifest => JSON.parse(keyValueStore.entries.get(key)!);

beforeEach(() => {
  keyValueStore.entries.clear();
  keyValueStore.beforeWrite = undefined;
});

test.each([
  [envelope([]), 0, 0],
  [envelope(messages(3)), 1, 0],
  [envelope(messages(65)), 2, 0],
  [envelope([...messages(1), ...messages(1, 130_000), 'last']), 3, 0],
  [envelope(messages(1), 'x"\\'.repeat(50_000)), 1, 2],
])('a history comes back from its pages as it was written (%#)', async (text, rows, secrets) => {
  await personalHistoryDisk.setItem(key, text);
  expect(await personalHistoryDisk.getItem(key)).toBe(text);
  expect([manifest().rows.length, manifest().secrets.length]).toEqual([rows, secrets]);
  expect([...keyValueStore.entries.keys()].filter(personalHistoryPageKey)).toHaveLength(rows + secrets);
});

test('pages are named by their content', async () => {
  await personalHistoryDisk.setItem(key, envelope(['abc']));
  // SHA-512 of the page `"abc"`.
  const digest = await crypto.subtle.digest('SHA-512', new TextEncoder().encode('"abc"'));
  expect(manifest().rows).toEqual([Buffer.from(digest).toString('hex').slice(0, 64)]);
});

test('other records, and the older form, are stored as they are', async () => {
  const other = key.replace('vps-relay', 'p2p-vps');
  await personalHistoryDisk.setItem(other, envelope([1], undefined, other));
  await personalHistoryDisk.setItem(key, envelope([1]));
  await personalHistoryDisk.setItem(key, 'sealed');
  expect(Object.fromEntries(keyValueStore.entries)).toEqual({
    [other]: envelope([1], undefined, other),
    [key]: 'sealed',
  });
});

test('a change writes its own pages only, whatever is known of the history before', async () => {
  let seed = 1;
  const random = (below: number) => {
    seed = (seed * 48_271) % 2_147_483_647;
    return seed % below;
  };
  const memory = createPageMemory();
  let history: unknown[] = [];
  let current: string | null = null;
  for (let step = 0; step < 60; step++) {
    const message = { step, text: 'x'.repeat(random(8) === 0 ? random(70_000) : random(50)) };
    history = [...history];
    const at = random(history.length + 1);
    if (step % 4 === 0) history.splice(at, random(3), message);
    else history.push(...messages(random(30)), message);
    const next = envelope(history, `secrets ${step >> 2}`);

    const raw = keyValueStore.entries.get(key) ?? null;
    const written: string[] = [];
    keyValueStore.beforeWrite = (storageKey, value) => {
      if (value !== null) written.push(storageKey);
    };
    expect(await readPersonalHistoryValue(key, raw, memory)).toBe(current);
    const stored = new Set(keyValueStore.entries.keys());
    await writePersonalHistoryValue(key, raw, next, memory);

    const afresh = (await planPersonalHistory(key, next))!;
    expect(keyValueStore.entries.get(key)).toBe(afresh.raw);
    expect(await planPersonalHistory(key, next, { manifest: JSON.parse(afresh.raw), pages: afresh.pages })).toEqual(
      afresh,
    );
    const pageKeys = [...afresh.pages.keys()].map(id => historyPageStorageKey(key, id));
    expect(new Set(keyValueStore.entries.keys())).toEqual(new Set([key, ...pageKeys]));
    expect(written).toEqual([...pageKeys.filter(pageKey => !stored.has(pageKey)), key]);
    expect(await personalHistoryDisk.getItem(key)).toBe(next);
    current = next;
  }
});

test('a process killed after any write leaves the history before or after the change, and nothing once it is removed', async () => {
  const before = envelope(messages(130), 'old keys');
  const after = envelope([...messages(129), { id: 'changed' }, { id: 'new' }], 'new keys');
  for (const next of [after, 'sealed', null]) {
    for (let survivors = 0, done = false; !done; survivors++) {
      keyValueStore.beforeWrite = undefined;
      keyValueStore.entries.clear();
      await personalHistoryDisk.setItem(key, before);
      let writes = 0;
      keyValueStore.beforeWrite = () => {
        if (++writes > survivors) throw new Error('killed');
      };
      const change = next === null ? personalHistoryDisk.removeItem(key) : personalHistoryDisk.setItem(key, next);
      const reported = await change.then(
        () => true,
        () => false,
      );
      done = writes <= survivors;
      keyValueStore.beforeWrite = undefined;

      const found = await personalHistoryDisk.getItem(key);
      expect(reported ? [next] : [before, next]).toContain(found);
      await personalHistoryDisk.setItem(key, after);
      expect(await personalHistoryDisk.getItem(key)).toBe(after);
      await personalHistoryDisk.removeItem(key);
      expect(keyValueStore.entries.size).toBe(0);
    }
  }
});

test('a failed write takes its pages back; one that landed all the same counts', async () => {
  const before = envelope(messages(3));
  await personalHistoryDisk.setItem(key, before);
  const stored = new Map(keyValueStore.entries);
  keyValueStore.beforeWrite = storageKey => {
    if (storageKey === key) throw new Error('disk full');
  };
  await expect(personalHistoryDisk.setItem(key, envelope(messages(4)))).rejects.toThrow('disk full');
  expect(keyValueStore.entries).toEqual(stored);

  keyValueStore.beforeWrite = (storageKey, value) => {
    if (storageKey !== key || value === null) return;
    keyValueStore.entries.set(key, value);
    throw new Error('no answer');
  };
  await personalHistoryDisk.setItem(key, envelope(messages(4)));
  expect(await personalHistoryDisk.getItem(key)).toBe(envelope(messages(4)));
  expect(keyValueStore.entries.size).toBe(2);
});

test('damage is reported, never overwritten, and can be removed', async () => {
  const damaged = '{"kind":"rivu-personal-history-pages","v":1,"rows":["x"],"secrets":[]}';
  await personalHistoryDisk.setItem(key, envelope(messages(3)));
  keyValueStore.entries.set(key, damaged);
  await expect(personalHistoryDisk.getItem(key)).rejects.toThrow('Повреждены страницы личной истории.');
  await expect(personalHistoryDisk.setItem(key, envelope([]))).rejects.toThrow('Повреждены страницы личной истории.');
  expect(keyValueStore.entries.get(key)).toBe(damaged);
  await personalHistoryDisk.removeItem(key);
  expect(keyValueStore.entries.size).toBe(0);

  await personalHistoryDisk.setItem(key, envelope(messages(3)));
  keyValueStore.entries.delete(historyPageStorageKey(key, manifest().rows[0]!));
  await expect(personalHistoryDisk.getItem(key)).rejects.toThrow('Страница личной истории недоступна.');
  await expect(personalHistoryDisk.setItem(key, envelope([], undefined, `${key}x`))).rejects.toThrow(
    'Неверная личная история.',
  );
});

test('a read that a change overtakes starts again', async () => {
  const first = envelope(messages(3));
  await personalHistoryDisk.setItem(key, first);
  const overtaken = keyValueStore.entries.get(key)!;
  await personalHistoryDisk.setItem(key, envelope(messages(4)));
  expect(await readPersonalHistoryValue(key, overtaken)).toBe(envelope(messages(4)));
});
