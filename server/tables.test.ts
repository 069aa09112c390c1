import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import type { openDatabase } from './ground/database';
import { keptServer } from './testing/kept-server';

/** What servers have made that landed, by the number of their steps. */
const LANDED = join(import.meta.dirname, 'testing/tables');
const MADE = `FROM sqlite_schema WHERE sql IS NOT NULL AND name NOT LIKE 'sqlite_%'`;

type Database = ReturnType<typeof openDatabase>;

/** Of a table its columns, in the order in which rows are written; what its rows go with; and what they can't have twice. */
const PARTS = [
  'SELECT name, type, "notnull", dflt_value, pk FROM pragma_table_info(?) ORDER BY cid',
  'SELECT "from", "table", on_delete FROM pragma_foreign_key_list(?) ORDER BY 1',
  `SELECT (SELECT group_concat(name) FROM pragma_index_info(found.name)) AS columns
    FROM pragma_index_list(?) AS found WHERE origin = 'u' ORDER BY 1`,
];

/** Indexes and triggers are described by their texts. */
function describeTables(database: Database): object {
  const parts = PARTS.map(text => database.prepare(text));
  const made = database.prepare(`SELECT type, name, sql ${MADE}`).all() as Record<string, string>[];
  return Object.fromEntries(
    made.map(({ type, name, sql }) => [
      name,
      type === 'table' ? parts.map(part => part.all(name)) : sql?.replace(/\s+/g, ' '),
    ]),
  );
}

it('a server makes of the tables of each earlier one what it would make anew', async () => {
  const fresh = keptServer();
  await fresh.start();
  const [wanted, steps, text] = await fresh.end(database => {
    const steps = database.pragma('user_version', { simple: true });
    const statements = database.prepare(`SELECT sql ${MADE} ORDER BY rowid`).pluck().all();
    return [describeTables(database), steps, `PRAGMA user_version = ${steps};\n${statements.join(';\n')};\n`];
  });
  for (const name of readdirSync(LANDED)) {
    const earlier = keptServer();
    await earlier.end(database => database.exec(readFileSync(join(LANDED, name), 'utf8')));
    await earlier.start();
    expect(await earlier.end(describeTables), name).toEqual(wanted);
  }
  // The next server has to go on with these.
  await expect(text).toMatchFileSnapshot(join(LANDED, `${steps}.sql`));
});

it('a server leaves the tables of a newer one alone', async () => {
  const kept = keptServer();
  await kept.end(database => database.pragma('user_version = 1000'));
  await expect(kept.start()).rejects.toThrow('newer version');
});
