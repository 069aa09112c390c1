import { databaseFile } from './database-file';

/**
 * Texts by key, of any length. Writes of several keys are one batch, yet not atomic: after a crash some of them may be there.
 * `multiGet` answers in the order asked, null for a missing key.
 */
export type KeyValueStore = {
  getItem(key: string): Promise<string | null>;
  setItem(key: string, value: string): Promise<void>;
  removeItem(key: string): Promise<void>;
  multiGet(keys: readonly string[]): Promise<[string, string | null][]>;
  multiSet(pairs: readonly (readonly [string, string])[]): Promise<void>;
  multiRemove(keys: readonly string[]): Promise<void>;
  getAllKeys(): Promise<string[]>;
};

// The file and the table of `expo-sqlite/kv-store`. Its own writes of several keys take a connection each: they refuse
// every other write meanwhile, and say of a full disk that there is no transaction.
const step = databaseFile(
  'ExpoSQLiteStorage',
  'CREATE TABLE IF NOT EXISTS storage (key TEXT PRIMARY KEY NOT NULL, value TEXT);',
);

/** A statement takes a limited number of values. */
const KEYS_AT_ONCE = 500;

async function inBatches<Item>(items: readonly Item[], work: (batch: Item[]) => Promise<void>): Promise<void> {
  for (let at = 0; at < items.length; at += KEYS_AT_ONCE) await work(items.slice(at, at + KEYS_AT_ONCE));
}

const marks = (mark: string, items: readonly unknown[]) => items.map(() => mark).join();

export const keyValueStore: KeyValueStore = {
  getItem: async key => (await keyValueStore.multiGet([key]))[0]![1],
  setItem: (key, value) => keyValueStore.multiSet([[key, value]]),
  removeItem: key => keyValueStore.multiRemove([key]),
  multiGet: keys =>
    step(async db => {
      const found = new Map<string, string | null>();
      await inBatches(keys, async batch => {
        const query = `SELECT key, value FROM storage WHERE key IN (${marks('?', batch)})`;
        for (const row of await db.getAllAsync<{ key: string; value: string | null }>(query, batch)) {
          found.set(row.key, row.value);
        }
      });
      return keys.map(key => [key, found.get(key) ?? null]);
    }),
  multiSet: pairs =>
    step(db =>
      inBatches(pairs, async batch => {
        await db.runAsync(`INSERT OR REPLACE INTO storage (key, value) VALUES ${marks('(?, ?)', batch)}`, batch.flat());
      }),
    ),
  multiRemove: keys =>
    step(db =>
      inBatches(keys, async batch => {
        await db.runAsync(`DELETE FROM storage WHERE key IN (${marks('?', batch)})`, batch);
      }),
    ),
  getAllKeys: () =>
    step(async db => (await db.getAllAsync<{ key: string }>('SELECT key FROM storage')).map(({ key }) => key)),
};
