import type { Server } from '../ground/server';

const DAY_MS = 86_400_000;
/** For so many other devices of a person an envelope stays that one of them has taken. */
const MOST_WAITED_FOR = 20;

/*
 * What nobody has taken yet waits for all devices of its recipient, also for those that are still to come. A row for each of
 * the others appears when the first one takes it.
 */
export const lateEnvelopeTables = `
  CREATE TABLE IF NOT EXISTS inbox_devices (
    device INTEGER PRIMARY KEY,
    owner TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
    installation TEXT NOT NULL,
    seen INTEGER NOT NULL,
    UNIQUE (owner, installation)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS inbox_devices_by_sight ON inbox_devices (seen);
  CREATE INDEX IF NOT EXISTS inbox_devices_by_owner ON inbox_devices (owner, seen);
  CREATE TABLE IF NOT EXISTS late_envelopes (
    device INTEGER NOT NULL REFERENCES inbox_devices ON DELETE CASCADE,
    sender TEXT NOT NULL,
    is_message INTEGER NOT NULL,
    seq INTEGER NOT NULL REFERENCES envelopes ON DELETE CASCADE,
    PRIMARY KEY (device, sender, is_message, seq)
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX IF NOT EXISTS late_envelopes_by_seq ON late_envelopes (seq);`;

/** The device that names itself so. Its first word makes it one of the person's devices. */
export function findDevice({ sql, now }: Server, owner: string, installation: string): number {
  const held = sql<{ device: number; seen: number }>(
    'SELECT device, seen FROM inbox_devices WHERE owner = ? AND installation = ?',
  ).get(owner, installation);
  if (!held) {
    const made = sql('INSERT INTO inbox_devices (owner, installation, seen) VALUES (?, ?, ?)');
    return Number(made.run(owner, installation, now()).lastInsertRowid);
  }
  // It asks every few seconds.
  if (held.seen <= now() - DAY_MS) {
    sql('UPDATE inbox_devices SET seen = ? WHERE device = ?').run(now(), held.device);
  }
  return held.device;
}

/** `device` is the first to take an envelope: the person's others have yet to. */
export function keepForOthers({ sql }: Server, owner: string, device: number, seq: number): void {
  sql(
    `INSERT INTO late_envelopes SELECT device, sender, is_message, seq FROM envelopes,
       (SELECT device FROM inbox_devices WHERE owner = ? AND device <> ? ORDER BY seen DESC LIMIT ${MOST_WAITED_FOR})
     WHERE seq = ?`,
  ).run(owner, device, seq);
}

/** One device needn't wait for an envelope any more, or none. */
export function stopWaiting({ sql }: Server, seq: number, device?: number): void {
  if (device === undefined) sql('DELETE FROM late_envelopes WHERE seq = ?').run(seq);
  else sql('DELETE FROM late_envelopes WHERE seq = ? AND device = ?').run(seq, device);
}

export function isWaitedFor({ sql }: Server, seq: number): boolean {
  return sql('SELECT 1 FROM late_envelopes WHERE seq = ?').get(seq) !== undefined;
}

/** A device that wasn't heard of for as long as `silence`. The last one that somebody used is never among them. */
export function silentDevice({ sql, now }: Server, silence: number): number | undefined {
  // Its sight is noted once a day, so the later of two may be the earlier one within that.
  const found = sql<{ device: number }>(
    `SELECT device FROM inbox_devices AS silent WHERE seen <= ? AND EXISTS (
       SELECT 1 FROM inbox_devices AS other WHERE other.owner = silent.owner AND other.seen > silent.seen + ${DAY_MS})
     ORDER BY seen LIMIT 1`,
  ).get(now() - silence);
  return found?.device;
}
