import { chmodSync, closeSync, existsSync, openSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';

export type Sql = <Row = unknown>(text: string) => Database.Statement<unknown[], Row>;

/**
 * The server's one database. What a transaction has committed is on the disk before the answer leaves, whatever ends
 * the process afterwards, unless it needn't last. A second server on the same folder fails here: the two would not know of
 * each other's clients.
 */
export function openDatabase(folder: string, lasts = true): Database.Database {
  const file = join(folder, 'rivu.sqlite');
  // The folder may have been there before, open to others. What SQLite puts beside the file follows its rights.
  closeSync(openSync(file, 'a', 0o600));
  for (const path of [file, `${file}-wal`, `${file}-shm`]) if (existsSync(path)) chmodSync(path, 0o600);
  const database = new Database(file, { timeout: 3000 });
  database.pragma('auto_vacuum = INCREMENTAL');
  database.pragma('locking_mode = EXCLUSIVE');
  database.pragma('journal_mode = WAL');
  database.pragma(`synchronous = ${lasts ? 'FULL' : 'OFF'}`);
  database.pragma('foreign_keys = ON');
  database.pragma('temp_store = MEMORY');
  database.pragma('journal_size_limit = 67108864');
  return database;
}

/** A change of what databases in use hold in a table. One that hasn't got the table yet begins with that of today. */
export type TableStep = {
  readonly table: string;
  readonly sql: string;
};

/** Takes the tables of an earlier server through the steps that they lack, and creates what isn't there. */
export function openTables(database: Database.Database, tables: string, steps: readonly TableStep[]): void {
  const passed = database.pragma('user_version', { simple: true }) as number;
  if (passed > steps.length) throw new Error('The data folder belongs to a newer version of the server.');
  const isThere = database.prepare(`SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = ?`);
  // A step may make a table anew: with it would go whatever refers to its rows.
  database.pragma('foreign_keys = OFF');
  // All at once: each table by itself would wait for the disk.
  database.transaction(() => {
    for (const { table, sql } of steps.slice(passed)) if (isThere.get(table)) database.exec(sql);
    database.exec(tables);
    database.pragma(`user_version = ${steps.length}`);
  })();
  database.pragma('foreign_keys = ON');
}

/** Prepares each text once. */
export function createSql(database: Database.Database): Sql {
  const prepared = new Map<string, Database.Statement>();
  return <Row>(text: string) => {
    let statement = prepared.get(text);
    if (!statement) {
      statement = database.prepare(text);
      prepared.set(text, statement);
    }
    return statement as Database.Statement<unknown[], Row>;
  };
}
