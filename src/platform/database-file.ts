import { openDatabaseAsync, type SQLiteDatabase } from 'expo-sqlite';
import { createSerialQueue } from '@/basics/serial-queue';

export type DatabaseStep = <Result>(work: (db: SQLiteDatabase) => Promise<Result>) => Promise<Result>;

/** All that `work` writes, or nothing of it. */
export async function writeAtOnce(db: SQLiteDatabase, work: () => Promise<void>): Promise<void> {
  await db.execAsync('BEGIN');
  try {
    await work();
    await db.execAsync('COMMIT');
  } catch (failure) {
    // A full disk has ended the transaction already.
    await db.execAsync('ROLLBACK').catch(() => {});
    throw failure;
  }
}

/**
 * A database of the device, opened at the first step. Steps follow each other on one connection: what one of them reads
 * can't change before it writes, and none meets a "database is locked", with which a second connection would be refused.
 */
export function databaseFile(name: string, schema: string): DatabaseStep {
  const steps = createSerialQueue();
  let opened: Promise<SQLiteDatabase> | undefined;

  async function open(): Promise<SQLiteDatabase> {
    const db = await openDatabaseAsync(name);
    // In this order: once there is anything in the file, it can't learn any more to become smaller.
    await db.execAsync(`PRAGMA auto_vacuum = INCREMENTAL; PRAGMA journal_mode = WAL; ${schema}`);
    return db;
  }

  return work =>
    steps.run(name, async () => {
      opened ??= open();
      const db = await opened.catch(error => {
        opened = undefined;
        throw error;
      });
      return work(db);
    });
}
