import { mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import Database from 'better-sqlite3';
import { afterAll, expect, test, vi } from 'vitest';

// The phone's table, on the SQLite of this machine.
const folder = mkdtempSync(`${tmpdir()}/rivu-blobs-`);
const phone = new Database(`${folder}/blobs.db`);
afterAll(() => {
  phone.close();
  rmSync(folder, { recursive: true });
});
/** How long a full disk lets the journal beside the table become. */
let longestJournal = Number.POSITIVE_INFINITY;
const journalBytes = () => statSync(`${phone.name}-wal`).size;
vi.mock('expo-sqlite', () => ({
  openDatabaseAsync: async () => ({
    async execAsync(sql: string) {
      phone.exec(sql);
      if (journalBytes() > longestJournal) throw new Error('database or disk is full');
    },
    runAsync: async (sql: string, ...values: unknown[]) => phone.prepare(sql).run(values),
    getAllAsync: async (sql: string, ...values: unknown[]) => phone.prepare(sql).all(values),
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

test('a phone lists and deletes what begins alike, and nothing of the others', async () => {
  const keys = ['a', 'a:', 'a:1', 'a:👋', 'a;', 'A:1', 'b'];
  for (const key of keys) await blobTable.put('voice', key, 'x');
  await blobTable.put('attachment', 'a:1', 'x');
  await blobTable.put('voice', 'a:gone', null);
  expect((await blobTable.keys('voice', 'a:')).sort()).toEqual(['a:', 'a:1', 'a:👋']);
  await blobTable.removePrefix('voice', 'a:');
  expect((await blobTable.keys('voice', '')).sort()).toEqual(['A:1', 'a', 'a;', 'b']);
  expect(await blobTable.keys('attachment', '')).toEqual(['a:1']);
  expect(await blobTable.change('voice', 'a:gone', held => ({ answer: held.kind }))).toBe('absent');
});

test('a phone gets the room of deleted media back, also when its disk is full', async () => {
  phone.pragma('max_page_count = 1000000');
  const megabytes = () => statSync(phone.name).size / 2 ** 20;
  for (let part = 0; part < 80; part++) {
    await blobTable.put('attachment', `film ${part < 40 ? 1 : 2}:${part}`, 'x'.repeat(2 ** 20));
  }
  for (let photo = 0; photo < 10; photo++) await blobTable.put('attachment', `photo ${photo}`, 'x'.repeat(2 ** 20));
  expect(megabytes()).toBeGreaterThan(80);
  longestJournal = journalBytes();
  // The second goes while the room of the first is being given back.
  for (const film of ['film 1:', 'film 2:']) await blobTable.removePrefix('attachment', film);
  await expect.poll(megabytes).toBeLessThan(44);
  expect((await blobTable.get('attachment', 'photo 9'))?.length).toBe(2 ** 20);
});
