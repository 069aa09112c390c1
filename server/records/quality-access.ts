/*
 * Answers from two sources whether somebody has dedicated quality access: a stored row if there is
 * one, else the logins listed in the server's settings.
 */
import type { QualityAccess } from '@/net/api/records/quality-access';
import type { Server } from '../ground/server';
import type { Person } from './people';

export const qualityAccessTables = `
  CREATE TABLE IF NOT EXISTS quality_access (
    key TEXT PRIMARY KEY REFERENCES people ON DELETE CASCADE,
    revision INTEGER NOT NULL,
    dedicated INTEGER NOT NULL
  ) STRICT;`;

/** Whether a person chooses the quality of their calls. The settings say so until an administrator decides. */
export function qualityAccessOf({ sql, settings }: Server, { key, login }: Omit<Person, 'accountId'>): QualityAccess {
  const held = sql<{ revision: number; dedicated: 0 | 1 }>(
    'SELECT revision, dedicated FROM quality_access WHERE key = ?',
  ).get(key);
  // A stored row wins in both directions: with dedicated 0 it denies even a login that the
  // settings list.
  if (held) return { version: 1, revision: held.revision, dedicated: held.dedicated === 1 };
  // Somebody without a login can get this only through a row.
  const dedicated = login !== null && settings.dedicated.includes(login);
  return { version: 1, revision: dedicated ? 1 : 0, dedicated };
}
