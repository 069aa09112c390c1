import type { SQLiteDatabase } from 'expo-sqlite';
import { databaseFile, writeAtOnce } from './database-file';
import { allWrites } from './key-value-writes';

/** A null text removes the key. */
export type KeyValueChange = readonly [key: string, text: string | null];

/** Texts by key, of any length. `multiGet` answers in the order asked, null for a missing key. */
export type KeyValueStore = {
  getItem(key: string): Promise<string | null>;
  multiGet(keys: readonly string[]): Promise<[string, string | null][]>;
  getAllKeys(): Promise<string[]>;
  /** The keys that begin with `prefix`. It costs nothing that the store has many others. */
  getKeys(prefix: string): Promise<string[]>;
  setItem(key: string, value: string): Promise<void>;
  removeItem(key: string): Promise<void>;
  multiSet(pairs: readonly (readonly [string, string])[]): Promise<void>;
  multiRemove(keys: readonly string[]): Promise<void>;
  /**
   * All changes at once: after a crash all of them are there or none. Name each key once, and what others refer to first:
   * callers don't rest on the device alone, and neither do their tests. With a `condition`, false when that key has
   * another text by now: then nothing was written.
   */
  write(changes: readonly KeyValueChange[], condition?: KeyValueChange): Promise<boolean>;
  /** Waits until what was written would outlive a power cut, as far as the device can do that. A phone does so at each write. */
  flush(): Promise<void>;
  /** Calls `listener` with the keys of each change when that is over, failed or not. Gives back what ends it. */
  watch(listener: (keys: readonly string[]) => void): () => void;
};

// The file and the table of `expo-sqlite/kv-store`. Its own writes of several keys take a connection each: they refuse
// every other write meanwhile, and say of a full disk that there is no transaction.
const step = databaseFile(
  'ExpoSQLiteStorage',
  // Messages lie here in the clear: deleted ones must not stay readable in the file.
  `PRAGMA secure_delete = ON;
  CREATE TABLE IF NOT EXISTS storage (key TEXT PRIMARY KEY NOT NULL, value TEXT);`,
);

/** A statement takes a limited number of values. */
const KEYS_AT_ONCE = 500;

function inBatches<Item>(items: readonly Item[]): Item[][] {
  const batches: Item[][] = [];
  for (let at = 0; at < items.length; at += KEYS_AT_ONCE) batches.push(items.slice(at, at + KEYS_AT_ONCE));
  return batches;
}

const rangeOf = (prefix: string) => [prefix, `${prefix}\u{10ffff}`];
const marks = (mark: string, items: readonly unknown[]) => items.map(() => mark).join();

async function readTexts(db: SQLiteDatabase, keys: readonly string[]): Promise<Map<string, string | null>> {
  const found = new Map<string, string | null>();
  for (const batch of inBatches(keys)) {
    const query = `SELECT key, value FROM storage WHERE key IN (${marks('?', batch)})`;
    for (const row of await db.getAllAsync<{ key: string; value: string | null }>(query, batch)) {
      found.set(row.key, row.value);
    }
  }
  return found;
}

async function write(changes: readonly KeyValueChange[], condition?: KeyValueChange): Promise<boolean> {
  const texts = changes.filter(([, text]) => text !== null);
  const gone = changes.filter(([, text]) => text === null).map(([key]) => key);
  const statements = [
    ...inBatches(texts).map(batch => ({
      sql: `INSERT OR REPLACE INTO storage (key, value) VALUES ${marks('(?, ?)', batch)}`,
      values: batch.flat(),
    })),
    ...inBatches(gone).map(batch => ({
      sql: `DELETE FROM storage WHERE key IN (${marks('?', batch)})`,
      values: batch,
    })),
  ];
  return step(async db => {
    if (condition) {
      const [key, text] = condition;
      if (((await readTexts(db, [key])).get(key) ?? null) !== text) return false;
    }
    if (statements.length === 1) {
      await db.runAsync(statements[0]!.sql, statements[0]!.values);
      return true;
    }
    await writeAtOnce(db, async () => {
      for (const { sql, values } of statements) await db.runAsync(sql, values);
    });
    return true;
  });
}

export const keyValueStore: KeyValueStore = {
  getItem: async key => (await keyValueStore.multiGet([key]))[0]![1],
  multiGet: keys =>
    step(async db => {
      const found = await readTexts(db, keys);
      return keys.map(key => [key, found.get(key) ?? null]);
    }),
  getAllKeys: () => keyValueStore.getKeys(''),
  getKeys: prefix =>
    step(async db => {
      const query = 'SELECT key FROM storage WHERE key >= ? AND key < ?';
      return (await db.getAllAsync<{ key: string }>(query, rangeOf(prefix))).map(({ key }) => key);
    }),
  ...allWrites(write),
  flush: async () => {},
};
