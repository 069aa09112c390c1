import Database from 'better-sqlite3';
import { expect, test, vi } from 'vitest';

// The phone's table, on the SQLite of this machine.
const phone = new Database(':memory:');
vi.mock('expo-sqlite', () => ({
  openDatabaseAsync: async () => ({
    execAsync: async (sql: string) => phone.exec(sql),
    runAsync: async (sql: string, ...values: unknown[]) => phone.prepare(sql).run(values),
    getFirstAsync: async (sql: string, ...values: unknown[]) => phone.prepare(sql).get(values) ?? null,
  }),
}));
const { blobTable }: typeof import('./blob-table') = await import(`${import.meta.dirname}/blob-table.ts`);

test('a phone writes several texts at once or none, and only over what the writer knows', async () => {
  const write = (text: string, known: string) =>
    blobTable.write(
      'secure-engine',
      [
        ['head', text],
        ['gone', null],
        ['more', text],
      ],
      ['head', known],
    );
  const texts = () => Promise.all(['head', 'gone', 'more'].map(key => blobTable.get('secure-engine', key)));
  for (const key of ['head', 'gone']) {
    await blobTable.change('secure-engine', key, () => ({ write: 'old', answer: undefined }));
  }
  expect(await write('new', 'older')).toBe(false);
  phone.pragma(`max_page_count = ${phone.pragma('page_count', { simple: true })}`);
  await expect(write('x'.repeat(1_000_000), 'old')).rejects.toThrow('database or disk is full');
  expect(await texts()).toEqual(['old', 'old', null]);
  expect(await write('new', 'old')).toBe(true);
  expect(await texts()).toEqual(['new', null, 'new']);
});
