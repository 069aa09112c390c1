import type { SQLiteDatabase } from 'expo-sqlite';
import { quietly } from '@/basics/quietly';
import { databaseFile, writeAtOnce } from '@/platform/database-file';
import type { KeyValueChange } from '@/platform/key-value-store';
import type { BlobNamespace } from '../media-module';

/** What stands under a key. A removed key is remembered as `removed`. */
export type HeldBlob = { kind: 'value'; value: string } | { kind: 'absent' } | { kind: 'removed' };

/** `write` replaces the text, or removes the key when null; without it nothing changes. */
export type BlobDecision<Answer> = { write?: string | null; answer: Answer };

/** The stores of the app's own modules that share the table. */
export type TableNamespace = BlobNamespace | 'secure-engine';

export type BlobTable = {
  get(namespace: TableNamespace, key: string): Promise<string | null>;
  keys(namespace: TableNamespace, prefix: string): Promise<string[]>;
  /** Whatever stands there. Null removes the key. */
  put(namespace: TableNamespace, key: string, text: string | null): Promise<void>;
  /** Reads, decides and writes in one step: nothing else comes between. */
  change<Answer>(
    namespace: TableNamespace,
    key: string,
    decide: (held: HeldBlob) => BlobDecision<Answer>,
  ): Promise<Answer>;
  /**
   * All changes at once, where null forgets a key. False when the key of `condition` has another text by now: then nothing
   * was written.
   */
  write(
    namespace: TableNamespace,
    changes: readonly KeyValueChange[],
    condition: readonly [key: string, text: string],
  ): Promise<boolean>;
  /** Forgets the removed keys, too. */
  removePrefix(namespace: TableNamespace, prefix: string): Promise<void>;
};

// By the order of the keys: to look at each of them would take the longer the more photos there are.
const WITH_PREFIX = 'namespace = ? AND key >= ? AND key < ?';
const rangeOf = (prefix: string) => [prefix, `${prefix}\u{10ffff}`] as const;

// A removed key is a row without a value.
const step = databaseFile(
  'rivu-blobs.db',
  `CREATE TABLE IF NOT EXISTS blobs (
    namespace TEXT NOT NULL, key TEXT NOT NULL, value TEXT, PRIMARY KEY (namespace, key)
  );`,
);

/** 32 MB: the next photos need that much anyway. */
const KEPT_PAGES = 8192;
const PAGES_AT_ONCE = 256;
let isShrinking = false;

async function freePages(db: SQLiteDatabase): Promise<number> {
  return (await db.getFirstAsync<{ freelist_count: number }>('PRAGMA freelist_count'))?.freelist_count ?? 0;
}

/** Gives the phone back what deleted media took of its disk, a little at a time: others read, write and delete in between. */
async function shrink(): Promise<void> {
  if (isShrinking) return;
  isShrinking = true;
  await quietly(async () => {
    let hasMore = true;
    while (hasMore) {
      hasMore = await step(async db => {
        const before = await freePages(db);
        if (before <= KEPT_PAGES) return false;
        await db.execAsync(`PRAGMA incremental_vacuum(${PAGES_AT_ONCE})`);
        // Only now is the file cut on the disk. Else the journal would grow first, for which a full disk has no room.
        await db.execAsync('PRAGMA wal_checkpoint');
        // The file of an earlier version stays as large as it is.
        return (await freePages(db)) < before;
      });
    }
  });
  isShrinking = false;
}

async function read(db: SQLiteDatabase, namespace: TableNamespace, key: string): Promise<HeldBlob> {
  const row = await db.getFirstAsync<{ value: string | null }>(
    'SELECT value FROM blobs WHERE namespace = ? AND key = ?',
    namespace,
    key,
  );
  if (!row) return { kind: 'absent' };
  return row.value === null ? { kind: 'removed' } : { kind: 'value', value: row.value };
}

async function write(db: SQLiteDatabase, namespace: TableNamespace, key: string, value: string | null): Promise<void> {
  await db.runAsync('INSERT OR REPLACE INTO blobs (namespace, key, value) VALUES (?, ?, ?)', namespace, key, value);
}

export const blobTable: BlobTable = {
  get: (namespace, key) =>
    step(async db => {
      const held = await read(db, namespace, key);
      return held.kind === 'value' ? held.value : null;
    }),
  keys: (namespace, prefix) =>
    step(async db => {
      const rows = await db.getAllAsync<{ key: string }>(
        `SELECT key FROM blobs WHERE ${WITH_PREFIX} AND value IS NOT NULL`,
        namespace,
        ...rangeOf(prefix),
      );
      return rows.map(row => row.key);
    }),
  async put(namespace, key, text) {
    await step(db => write(db, namespace, key, text));
    if (text === null) void shrink();
  },
  change: (namespace, key, decide) =>
    step(async db => {
      const { write: value, answer } = decide(await read(db, namespace, key));
      if (value !== undefined) await write(db, namespace, key, value);
      return answer;
    }),
  write: (namespace, changes, [known, text]) =>
    step(async db => {
      let isKnown = false;
      // Read within the transaction: were there a second connection, only one of the two could write.
      await writeAtOnce(db, async () => {
        const held = await read(db, namespace, known);
        isKnown = held.kind === 'value' && held.value === text;
        for (const [key, value] of isKnown ? changes : []) {
          if (value !== null) await write(db, namespace, key, value);
          else await db.runAsync('DELETE FROM blobs WHERE namespace = ? AND key = ?', namespace, key);
        }
      });
      return isKnown;
    }),
  async removePrefix(namespace, prefix) {
    await step(db => db.runAsync(`DELETE FROM blobs WHERE ${WITH_PREFIX}`, namespace, ...rangeOf(prefix)));
    void shrink();
  },
};
