import type { Database } from 'better-sqlite3';
import type { Sql } from './database';
import { freeBytes } from './host-load';
import { Refusal } from './refusal';

/**
 * What stays free on the disk for what is shorter. On a full one the server couldn't even forget what people have received, and
 * nobody would get anything any more. Who can't send a receipt doesn't say either that the message was received.
 */
const KEPT_FREE = { short: 2 ** 26, text: 2 ** 27, large: 2 ** 29 };
const LONGEST_SHORT = 2 ** 12;
const LONGEST_TEXT = 2 ** 16;
/** With less than that, what needn't stay is cleared away before anything has to be refused. */
const FREE_ENOUGH = 2 ** 30;
/** Of what is free, one sender may have so much waiting, wherever it waits. Short texts always have a place. */
const SHARE = 1 / 4;
/**
 * Of their share, a sender may always have so much in each place: with one contact, in all groups, as statuses. Whoever fetches
 * nothing for a year keeps them from nobody else.
 */
const IN_ONE_PLACE = 1 / 32;

type Place = {
  readonly folder: string;
  readonly sql: Sql;
};

/** A table that says what people have on the disk. `row` names the row in both texts, and its owner never changes. */
export type Holding = {
  readonly table: string;
  owner(row: string): string;
  /** What it may grow to counts from the start. */
  bytes(row: string): string;
};

/** Counts once what everybody has on the disk. From then on triggers keep the sums, as long as the server runs. */
export function countHoldings(database: Database, holdings: readonly Holding[]): void {
  database.exec('CREATE TEMP TABLE held_bytes (person TEXT PRIMARY KEY, bytes INTEGER NOT NULL)');
  const add = 'ON CONFLICT DO UPDATE SET bytes = bytes + excluded.bytes';
  for (const { table, owner, bytes } of holdings) {
    database.exec(`
      INSERT INTO held_bytes SELECT ${owner(table)} AS person, CAST(total(${bytes(table)}) AS INTEGER) FROM ${table}
        WHERE person IS NOT NULL GROUP BY person ${add};
      CREATE TEMP TRIGGER hold_${table} AFTER INSERT ON main.${table} BEGIN
        INSERT INTO held_bytes VALUES (${owner('NEW')}, ${bytes('NEW')}) ${add};
      END;
      CREATE TEMP TRIGGER hold_changed_${table} AFTER UPDATE ON main.${table} BEGIN
        UPDATE held_bytes SET bytes = bytes + ${bytes('NEW')} - ${bytes('OLD')} WHERE person = ${owner('NEW')};
      END;
      CREATE TEMP TRIGGER release_${table} AFTER DELETE ON main.${table} BEGIN
        UPDATE held_bytes SET bytes = bytes - ${bytes('OLD')} WHERE person = ${owner('OLD')};
      END;`);
  }
}

/** What was deleted leaves room that the database uses again. */
function freeRoom({ folder, sql }: Place): number {
  const { inside } = sql<{ inside: number }>(
    'SELECT freelist_count * page_size AS inside FROM pragma_freelist_count, pragma_page_size',
  ).get()!;
  return freeBytes(folder) + inside;
}

export const isDiskFilling = (server: Place): boolean => freeRoom(server) < FREE_ENOUGH;

/** What one sender may have of the disk. */
export const shareOfDisk = (server: Place): number => SHARE * freeRoom(server);

/** Refuses content while the disk is nearly full. */
export function requireDiskRoom(server: Place, bytes: number): void {
  const kind = bytes <= LONGEST_SHORT ? 'short' : bytes <= LONGEST_TEXT ? 'text' : 'large';
  if (freeRoom(server) < KEPT_FREE[kind]) throw fullDisk();
}

/** Apps try again later what was answered so. */
const fullDisk = () => new Refusal(429, 'На сервере сейчас мало места. Попробуйте позже.');

/**
 * Refuses before it begins what would leave others too little of the disk, unless enough of what may go does so: `drops` let it go
 * piece by piece, one after the other. `inPlace` counts what the sender has where it goes, which is seldom asked.
 */
export function requireDiskShare(
  server: Place,
  sender: string,
  bytes: number,
  inPlace: () => number,
  ...drops: readonly Iterable<unknown>[]
): void {
  requireDiskRoom(server, bytes);
  const held = server.sql<{ bytes: number }>('SELECT bytes FROM held_bytes WHERE person = ?');
  const hasRoom = () => {
    const share = shareOfDisk(server) - SHARE * KEPT_FREE.large;
    return (held.get(sender)?.bytes ?? 0) + bytes <= share || inPlace() + bytes <= IN_ONE_PLACE * share;
  };
  if (bytes <= LONGEST_TEXT || hasRoom()) return;
  for (const drop of drops) for (const _ of drop) if (hasRoom()) return;
  throw fullDisk();
}
