import { mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import Database from 'better-sqlite3';
import { direct, NativeFailure, nativeModule, SharedObject, threaded } from './expo-core';

type Values = Record<string, unknown>;

const pathOf = (address: string) => (address.startsWith('file:') ? fileURLToPath(address) : address);

/** `expo-sqlite` on the databases of this machine. `binding`: the file of better-sqlite3's own native code. */
export function sqliteModule(folder: string, binding: string) {
  class NativeDatabase extends SharedObject {
    readonly db: Database.Database;
    constructor(path: string) {
      super();
      this.db = new Database(pathOf(path), { nativeBinding: binding });
    }
    init() {}
    isInTransaction() {
      return this.db.inTransaction;
    }
    exec(source: string) {
      this.db.exec(source);
    }
    prepare(statement: NativeStatement, source: string) {
      statement.prepared = this.db.prepare(source);
    }
    close() {
      this.db.close();
    }
  }

  class NativeStatement extends SharedObject {
    prepared!: Database.Statement<unknown[]>;
    private rows: unknown[][] = [];

    run(database: NativeDatabase, values: Values, blobs: Values, areInOrder: boolean) {
      const all = { ...values, ...blobs };
      const plain = ([, value]: [string, unknown]) => (typeof value === 'boolean' ? Number(value) : value);
      const named = () => [Object.fromEntries(Object.entries(all).map(entry => [entry[0].slice(1), plain(entry)]))];
      const sorted = () =>
        Object.entries(all)
          .sort(([one], [other]) => Number(one) - Number(other))
          .map(plain);
      const given = areInOrder ? sorted() : Object.keys(all).length ? named() : [];
      if (this.prepared.reader) this.rows = this.prepared.raw().all(...given) as unknown[][];
      else this.prepared.run(...given);
      const [last, changes] = database.db.prepare('SELECT last_insert_rowid(), changes()').raw().get() as number[];
      return { lastInsertRowId: last, changes, firstRowValues: this.rows.shift() ?? [] };
    }
    step() {
      return this.rows.shift() ?? null;
    }
    getAll() {
      return this.rows.splice(0);
    }
    reset() {
      this.rows = [];
    }
    getColumnNames() {
      return this.prepared.reader ? this.prepared.columns().map(({ name }) => name) : [];
    }
    finalize() {
      this.rows = [];
    }
  }

  // Each of them exists twice: for a call that waits, and for one that doesn't.
  for (const { name, prototype } of [NativeDatabase, NativeStatement]) {
    for (const key of Object.getOwnPropertyNames(prototype)) {
      if (key === 'constructor') continue;
      const run = (prototype as unknown as Record<string, (...values: unknown[]) => unknown>)[key]!;
      const inItsWords = function (this: unknown, ...values: unknown[]) {
        try {
          return run.apply(this, values);
        } catch (error) {
          throw new NativeFailure('ERR_INTERNAL_SQLITE_ERROR', `Error code : ${(error as Error).message}`);
        }
      };
      Object.assign(prototype, {
        [`${key}Async`]: threaded(`${name}.${key}Async`, inItsWords),
        [`${key}Sync`]: direct(`${name}.${key}Sync`, inItsWords),
      });
    }
  }

  const ensure = (path: string) => {
    mkdirSync(dirname(pathOf(path)), { recursive: true });
    return pathOf(path);
  };
  return nativeModule('ExpoSQLite', {
    defaultDatabaseDirectory: join(folder, 'files/SQLite'),
    bundledExtensions: {},
    NativeDatabase,
    NativeStatement,
    NativeSession: class extends SharedObject {},
    now: { ensureDatabasePathExistsSync: ensure },
    later: { ensureDatabasePathExistsAsync: ensure },
  });
}
