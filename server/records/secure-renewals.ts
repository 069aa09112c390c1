import type { SecureMember, SecurePolicy } from '@/native/secure-engine/records';
import type { Server } from '../ground/server';

/*
 * A commit that only renews keys, which any member may make, begins the next epoch. Only the members can tell whether it leads there:
 * whoever can't open it offers another one for the same epoch. So the table has all of them since the last change of the members.
 */
export const renewalTable = `
  CREATE TABLE IF NOT EXISTS secure_renewals (
    room TEXT NOT NULL REFERENCES secure_rooms ON DELETE CASCADE,
    seq INTEGER NOT NULL,
    ended INTEGER NOT NULL,
    person TEXT NOT NULL,
    PRIMARY KEY (room, seq)
  ) STRICT, WITHOUT ROWID;`;

type Renewal = { readonly epoch: number; readonly instead: number | undefined };

/** By one person in one room within an hour: many more than an app needs. */
const MOST_RENEWALS = 100;
const HOUR = 3_600_000;

export function noteRenewal(
  { sql, tries }: Server,
  room: string,
  { account }: SecureMember,
  { epoch, instead }: Renewal,
  seq: number,
): void {
  if (instead === undefined) tries.spend(`renewals by ${account} in ${room}`, MOST_RENEWALS, HOUR);
  sql('DELETE FROM secure_renewals WHERE room = ? AND ended < ?').run(room, epoch - MOST_RENEWALS);
  sql('INSERT INTO secure_renewals VALUES (?, ?, ?, ?)').run(room, seq, epoch, account);
}

export function forgetRenewals({ sql }: Server, room: string): void {
  sql('DELETE FROM secure_renewals WHERE room = ?').run(room);
}

/**
 * Once for each person, and until half of the others have written behind the commit: they could open it. All that is offered leads
 * to the same epoch and the same members, and each member goes with the first that they can open.
 */
export function mayRenewInstead(
  { sql }: Server,
  { id: room, policy }: { readonly id: string; readonly policy: SecurePolicy },
  { account }: SecureMember,
  { epoch, instead }: Renewal,
): boolean {
  const renewals = sql<{ seq: number; person: string }>(
    'SELECT seq, person FROM secure_renewals WHERE room = ? AND ended = ? ORDER BY seq DESC',
  ).all(room, epoch);
  const [last] = renewals;
  if (!last || last.seq !== instead || renewals.some(({ person }) => person === account)) return false;
  const { count } = sql<{ count: number }>(
    `SELECT COUNT(DISTINCT person) AS count FROM secure_messages JOIN secure_devices USING (device)
     WHERE room = @room AND epoch > @epoch AND seq > @seq AND person <> @person`,
  ).get({ room, epoch, ...last })!;
  const others = new Set(policy.members.map(member => member.account));
  others.delete(last.person);
  return 2 * count < others.size;
}
