import type { Database } from 'better-sqlite3';
import type { Sql } from './database';
import { freeBytes } from './host-load';
import { Refusal, tooMuchWaiting } from './refusal';

/**
 * What stays free on the disk for what is shorter. On a full one the server couldn't even forget what people have received, and
 * nobody would get anything any more. Who can't send a receipt doesn't say either that the message was received. Uploads that were
 * begun need less than new ones: if several of them filled the disk halfway, none would ever come to its end and be fetched.
 */
const KEPT_FREE = { short: 2 ** 26, text: 2 ** 27, begun: 2 ** 28, large: 2 ** 29 };
const LONGEST_SHORT = 2 ** 12;
export const LONGEST_TEXT = 2 ** 16;
/** The shortest counts as much, which is about what its rows take. */
const LEAST_BYTES = 2 ** 12;
/** Room is made while at most so much more is free than whoever has most waiting: nobody is refused before that. */
const AHEAD = 2 ** 30;

type Place = {
  readonly folder: string;
  readonly sql: Sql;
};

/** A table that says what people have on the disk. `row` names the row in all texts, and its owner never changes. */
export type Holding = {
  readonly table: string;
  owner(row: string): string;
  /** What it may grow to counts from the start. */
  bytes(row: string): string;
  /** How long it is for a reader, where `bytes` has something for each of them. */
  length?(row: string): string;
  /** How much of it hasn't come yet. */
  missing?(row: string): string;
};

/**
 * Counts once what everybody has on the disk, texts apart from what is longer. From then on triggers keep the sums, as long as the
 * server runs.
 */
export function countHoldings(database: Database, holdings: readonly Holding[]): void {
  database.exec(
    'CREATE TEMP TABLE held_bytes (person TEXT, is_large INTEGER, bytes INTEGER NOT NULL, PRIMARY KEY (person, is_large))',
  );
  const add = 'ON CONFLICT DO UPDATE SET bytes = bytes + excluded.bytes;';
  const awaited: string[] = [];
  for (const { table, owner, length, missing, ...holding } of holdings) {
    const bytes = (row: string) => `iif(${holding.bytes(row)} > 0, max(${holding.bytes(row)}, ${LEAST_BYTES}), 0)`;
    const isLarge = (row: string) => `${(length ?? bytes)(row)} > ${LONGEST_TEXT}`;
    const hold = `INSERT INTO held_bytes VALUES (${owner('NEW')}, ${isLarge('NEW')}, ${bytes('NEW')}) ${add}`;
    const release = `UPDATE held_bytes SET bytes = bytes - ${bytes('OLD')}
      WHERE person = ${owner('OLD')} AND is_large = (${isLarge('OLD')});`;
    database.exec(`
      INSERT INTO held_bytes SELECT ${owner(table)} AS person, ${isLarge(table)}, ${bytes(table)} AS held
        FROM ${table} WHERE held > 0 AND person IS NOT NULL ${add}
      CREATE TEMP TRIGGER hold_${table} AFTER INSERT ON main.${table} BEGIN ${hold} END;
      CREATE TEMP TRIGGER hold_changed_${table} AFTER UPDATE ON main.${table} WHEN ${bytes('NEW')} <> ${bytes('OLD')}
        BEGIN ${release} ${hold} END;
      CREATE TEMP TRIGGER release_${table} AFTER DELETE ON main.${table} BEGIN ${release} END;`);
    if (missing) {
      awaited.push(`SELECT ${owner(table)} AS person, min(${bytes(table)}, ${missing(table)}) AS bytes FROM ${table}`);
    }
  }
  database.exec(`
    CREATE TEMP VIEW awaited_bytes AS ${awaited.join(' UNION ALL ')};
    -- What goes with a device of theirs no longer tells whose it was.
    CREATE TEMP TRIGGER forget_person AFTER DELETE ON main.people BEGIN
      DELETE FROM held_bytes WHERE person = OLD.key;
    END`);
}

/** What was deleted leaves room that the database uses again. */
function freeRoom({ folder, sql }: Place): number {
  const { inside } = sql<{ inside: number }>(
    'SELECT freelist_count * page_size AS inside FROM pragma_freelist_count, pragma_page_size',
  ).get()!;
  return freeBytes(folder) + inside;
}

/** Only texts are taken any more, or soon none of whoever has most of them waiting. */
export function isTextRoomNeeded(server: Place): boolean {
  const { most } = server
    .sql<{ most: number }>('SELECT coalesce(max(bytes), 0) AS most FROM held_bytes WHERE NOT is_large')
    .get()!;
  return freeRoom(server) < KEPT_FREE.large + Math.min(most, AHEAD);
}

/**
 * Whoever has most waiting would soon be refused, and hasn't only announced most of it: nothing gives way to what may never be
 * sent. What belonged to a deleted account is only still to be cleared away.
 */
export function isRoomNeeded(server: Place): boolean {
  const free = freeRoom(server);
  // On a small disk, whoever has half of what is left is far from being refused.
  const most = Math.max(free - AHEAD, (free - KEPT_FREE.large) / 2);
  const held = 'held_bytes JOIN people ON key = person WHERE is_large';
  if (free < AHEAD) {
    // Many who have a little each would leave no room there for anybody's film.
    const all = totalOf(server, held);
    return all > most && all - totalOf(server, 'awaited_bytes') > most;
  }
  const owners = server.sql<{ person: string; bytes: number }>(`SELECT person, bytes FROM ${held} AND bytes > ?`);
  return owners.all(most).some(({ person, bytes }) => awaitedOf(server, person) < bytes / 2);
}

/** What `person` has announced and the server hasn't got yet. */
const awaitedOf = (server: Place, person: string) => totalOf(server, 'awaited_bytes WHERE person = ?', person);

const totalOf = ({ sql }: Place, rows: string, ...values: string[]) =>
  sql<{ bytes: number }>(`SELECT total(bytes) AS bytes FROM ${rows}`).get(...values)!.bytes;

/** Refuses content while the disk is nearly full, and tells how much room there is for what is as long. */
export function requireDiskRoom(server: Place, bytes: number, large: 'begun' | 'large' = 'large'): number {
  const kind = bytes <= LONGEST_SHORT ? 'short' : bytes <= LONGEST_TEXT ? 'text' : large;
  const room = freeRoom(server) - KEPT_FREE[kind];
  // Apps try again later what was answered so.
  if (room < 0) throw new Refusal(429, 'На сервере сейчас мало места. Попробуйте позже.');
  return room;
}

/**
 * Refuses before it begins what would give its sender more of the disk than is left for everybody, once all that they have
 * announced is there. Texts are held against texts alone: they go, whatever films wait.
 */
export function requireSenderRoom(server: Place, sender: string, bytes: number): void {
  const room = requireDiskRoom(server, bytes);
  const isLarge = bytes > LONGEST_TEXT;
  const held = server
    .sql<{ bytes: number }>('SELECT bytes FROM held_bytes WHERE person = ? AND is_large = ?')
    .get(sender, isLarge ? 1 : 0);
  const all = (held?.bytes ?? 0) + bytes;
  // At most all of it is still to come: mostly that needn't be added up, which takes a look at each file.
  const awaited = isLarge && 2 * all > room ? awaitedOf(server, sender) : 0;
  if (all + awaited > room) throw tooMuchWaiting();
}
