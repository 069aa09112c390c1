import type { UnknownRecord } from '@/basics/record-checks';
import { invalid } from '../ground/fields';
import { Refusal } from '../ground/refusal';
import type { Server } from '../ground/server';
import type { AdminAction } from './administrators';

type Revised = { readonly revision: number };

/** A setting that administrators change while the server runs. */
export type ServerSetting<Value extends Revised> = {
  readonly name: AdminAction;
  /** In force until somebody changes it. */
  readonly first: Value;
  /** Gives a checked record, or throws. */
  readonly parse: (value: unknown) => Value;
};

export const settingTables = `
  CREATE TABLE IF NOT EXISTS server_settings (
    name TEXT PRIMARY KEY,
    revision INTEGER NOT NULL,
    value TEXT NOT NULL
  ) STRICT;`;

export function readSetting<Value extends Revised>(
  { sql }: Server,
  { name, first, parse }: ServerSetting<Value>,
): Value {
  const held = sql<{ value: string }>('SELECT value FROM server_settings WHERE name = ?').get(name);
  return held ? parse(JSON.parse(held.value)) : first;
}

/** Stores what an administrator made of the setting they had read. Whoever comes second has to read it again. */
export function changeSetting<Value extends Revised>(
  server: Server,
  setting: ServerSetting<Value>,
  wanted: UnknownRecord,
): Value {
  const { revision } = readSetting(server, setting);
  const value = parsed(setting, wanted);
  if (value.revision !== revision) throw changedMeanwhile();
  const next = { ...value, revision: revision + 1 };
  server
    .sql('INSERT OR REPLACE INTO server_settings VALUES (?, ?, ?)')
    .run(setting.name, next.revision, JSON.stringify(next));
  return next;
}

export function changedMeanwhile(): Refusal {
  return new Refusal(409, 'Данные уже изменил другой администратор.');
}

function parsed<Value extends Revised>({ parse }: ServerSetting<Value>, wanted: unknown): Value {
  try {
    return parse(wanted);
  } catch (failure) {
    throw failure instanceof Refusal ? failure : invalid();
  }
}
