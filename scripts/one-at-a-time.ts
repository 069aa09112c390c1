import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import Database from 'better-sqlite3';

const LOOK_AGAIN_MS = 200;

/** Does `work` when nobody else does, in any thread or process, who names the same file. Whoever is killed is out of the way. */
export async function oneAtATime(file: string, work: () => Promise<void>): Promise<void> {
  mkdirSync(dirname(file), { recursive: true });
  // The system gives a database back that nobody holds any more, as it doesn't with files that say "taken".
  const lock = new Database(file, { timeout: 0 });
  try {
    while (!isTaken(lock)) await wait(LOOK_AGAIN_MS);
    await work();
  } finally {
    lock.close();
  }
}

function isTaken(lock: Database.Database): boolean {
  try {
    lock.exec('BEGIN EXCLUSIVE');
    return true;
  } catch (error) {
    if ((error as { code?: string }).code === 'SQLITE_BUSY') return false;
    throw error;
  }
}
