/*
 * Reads client, version and build from the headers of a request and keeps them per person, limited
 * both in number and in time. Headers that don't fit are ignored without an error.
 */
import type { IncomingHttpHeaders } from 'node:http';
import { isOneOf } from '@/basics/record-checks';
import type { Server } from '../ground/server';

export const appVersionTables = `
  CREATE TABLE IF NOT EXISTS app_versions (
    key TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
    client TEXT NOT NULL,
    version TEXT NOT NULL,
    build TEXT NOT NULL,
    seen INTEGER NOT NULL,
    expires INTEGER NOT NULL,
    PRIMARY KEY (key, client, version, build)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS app_versions_by_expiry ON app_versions (expires);`;

const HOUR_MS = 3_600_000;
const REMEMBERED_MS = 90 * 24 * HOUR_MS;
/** Of one person: an app says of itself what it likes. */
const MOST_REMEMBERED = 10;

export type AppVersion = {
  readonly client: string;
  readonly version: string;
  readonly build: string;
  readonly seen: number;
};

/** Remembers with which app somebody came, to the hour. */
export function noteAppVersion({ sql, now }: Server, key: string, headers: IncomingHttpHeaders): void {
  const { 'x-roda-client': client, 'x-rivu-version': version, 'x-rivu-build': build } = headers;
  const isKnown = isOneOf(client, ['android', 'ios', 'web']) && isNumber(version, 'v') && isNumber(build, '');
  if (!isKnown) return;
  const seen = now();
  // Seen at 10:00, the same app changes nothing at 10:30 and is written again at 11:01, which
  // spares a write at each request.
  const { changes } = sql(
    `INSERT INTO app_versions VALUES (?, ?, ?, ?, ?, ?)
     ON CONFLICT DO UPDATE SET seen = excluded.seen, expires = excluded.expires WHERE excluded.seen > seen + ${HOUR_MS}`,
  ).run(key, client, version, build, seen, seen + REMEMBERED_MS);
  // No row was added or renewed, so there is nothing to trim.
  if (changes === 0) return;
  sql(
    `DELETE FROM app_versions WHERE key = @key AND rowid NOT IN (
       SELECT rowid FROM app_versions WHERE key = @key ORDER BY seen DESC LIMIT ${MOST_REMEMBERED})`,
  ).run({ key });
}

/**
 * With the mark "v", "v12" passes, while "12", "v0" and "v012" don't. At most nine digits are
 * taken, and a missing header or a list of values fails the check for a string.
 */
function isNumber(value: unknown, mark: string): boolean {
  return typeof value === 'string' && value.startsWith(mark) && /^[1-9]\d{0,8}$/.test(value.slice(mark.length));
}

/** The newest first. */
export function appVersionsOf({ sql }: Server, key: string): AppVersion[] {
  return sql<AppVersion>('SELECT client, version, build, seen FROM app_versions WHERE key = ? ORDER BY seen DESC').all(
    key,
  );
}
