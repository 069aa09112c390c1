/*
 * Adds up sent bytes in one row for each minute and kind, and gives each row the time at which it
 * expires.
 */
import type { Server } from '../ground/server';

export type TrafficKind = 'audio' | 'video' | 'text';

export const MINUTE_MS = 60_000;
const RETENTION_MS = 30 * 86_400_000;

/** How much people send, all together, minute by minute. */
export const trafficTables = `
  CREATE TABLE IF NOT EXISTS traffic (
    time INTEGER NOT NULL,
    category TEXT NOT NULL,
    bytes INTEGER NOT NULL,
    expires INTEGER NOT NULL,
    PRIMARY KEY (time, category)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS traffic_by_expiry ON traffic (expires);`;

export function countTraffic({ sql, now, settings }: Server, category: TrafficKind, bytes: number): void {
  // The server abroad counts nothing of it.
  if (bytes <= 0 || settings.region === 'eea') return;
  // Rounded down to the start of the minute: 125,000 becomes 120,000, so all calls within that
  // minute meet the same primary key and raise one row.
  const minute = now() - (now() % MINUTE_MS);
  sql('INSERT INTO traffic VALUES (?, ?, ?, ?) ON CONFLICT DO UPDATE SET bytes = bytes + excluded.bytes').run(
    minute,
    category,
    bytes,
    minute + RETENTION_MS,
  );
}
