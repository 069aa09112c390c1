import Database from 'better-sqlite3';
import { expect, test, vi } from 'vitest';

// The phone's store, on the SQLite of this machine.
const phone = new Database(':memory:');
vi.mock('expo-sqlite', () => ({
  openDatabaseAsync: async () => ({
    execAsync: async (sql: string) => phone.exec(sql),
    runAsync: async (sql: string, values: unknown[]) => phone.prepare(sql).run(values),
    getAllAsync: async (sql: string, values: unknown[] = []) => phone.prepare(sql).all(values),
  }),
}));
const { keyValueStore }: typeof import('./key-value-store') = await import(`${import.meta.dirname}/key-value-store.ts`);

test('a phone keeps many texts at once, and a full one says so and loses none', async () => {
  const pairs = Array.from({ length: 1201 }, (_, index) => [`key ${index}`, `"${index}'`] as const);
  await Promise.all([keyValueStore.multiSet(pairs), keyValueStore.setItem('other', 'old')]);
  expect(await keyValueStore.multiGet(['key 1200', 'none', 'other'])).toEqual([
    ['key 1200', `"1200'`],
    ['none', null],
    ['other', 'old'],
  ]);
  await keyValueStore.multiRemove(pairs.map(([key]) => key));
  expect(await keyValueStore.getAllKeys()).toEqual(['other']);
  expect([await keyValueStore.getKeys('oth'), await keyValueStore.getKeys('p')]).toEqual([['other'], []]);

  phone.pragma(`max_page_count = ${phone.pragma('page_count', { simple: true })}`);
  const change = keyValueStore.multiSet([
    ['other', 'new'],
    ['long', 'x'.repeat(1_000_000)],
  ]);
  await expect(change).rejects.toThrow('database or disk is full');
  expect(await keyValueStore.getItem('other')).toBe('old');

  // All or nothing, and only while the condition holds.
  const replace = (text: string) =>
    keyValueStore.write(
      [
        ['other', null],
        ['new', text],
      ],
      ['other', 'old'],
    );
  await expect(replace('x'.repeat(1_000_000))).rejects.toThrow('database or disk is full');
  expect(await keyValueStore.getAllKeys()).toEqual(['other']);
  expect([await replace('1'), await replace('2')]).toEqual([true, false]);
  expect(await keyValueStore.multiGet(['other', 'new'])).toEqual([
    ['other', null],
    ['new', '1'],
  ]);
});
