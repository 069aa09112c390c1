import { Refusal } from '../ground/refusal';
import { randomHex } from '../ground/secret';
import type { Server } from '../ground/server';
import { dropWaiting } from './group-messages';
import { countChange, holdPlace } from './groups';

export type Invitation = {
  readonly id: string;
  readonly groupId: string;
  readonly inviter: string;
  readonly invitee: string;
  readonly state: 'pending' | 'accepted' | 'declined' | 'canceled';
};

/** From one person to another: each of them is a window that only an answer closes. */
const MOST_PENDING = 20;
const MOST_ON_A_DAY = 50;

/** Asks a person into a group. Whom somebody has asked already isn't asked again. */
export function invite(server: Server, groupId: string, inviter: string, invitee: string): void {
  const { pending } = server
    .sql<{ pending: number }>(
      `SELECT count(*) AS pending FROM group_invitations WHERE inviter = ? AND invitee = ? AND state = 'pending'`,
    )
    .get(inviter, invitee)!;
  if (pending >= MOST_PENDING) {
    throw new Refusal(409, 'Кто-то из приглашённых ещё не ответил на ваши прежние приглашения. Дождитесь ответа.');
  }
  server.tries.spend(`groups for ${invitee} by ${inviter}`, MOST_ON_A_DAY, 86_400_000);
  // Of whom they have blocked they hear nothing: somebody else asks them instead.
  server
    .sql(
      `UPDATE group_invitations SET inviter = ?, seen = NULL WHERE group_id = ? AND invitee = ? AND state = 'pending'
         AND EXISTS (SELECT 1 FROM blocks WHERE owner = invitee AND peer = inviter)`,
    )
    .run(inviter, groupId, invitee);
  const { changes } = server
    .sql('INSERT OR IGNORE INTO group_invitations (id, group_id, inviter, invitee, created_at) VALUES (?, ?, ?, ?, ?)')
    .run(randomHex(32), groupId, inviter, invitee, server.now());
  // Whoever hadn't heard yet that an earlier invitation was over may have written for them since.
  if (changes > 0) dropWaiting(server, groupId, invitee);
  holdPlace(server, groupId, invitee);
  server.events.changed([inviter, invitee], 'groups');
}

export function settleInvitation(server: Server, invitation: Invitation, state: Invitation['state']): void {
  const { id, groupId, inviter, invitee } = invitation;
  server.sql('UPDATE group_invitations SET state = ? WHERE id = ?').run(state, id);
  // What was written meanwhile is sealed for them already, or lacks their key and is refused: nothing else need be sent anew.
  countChange(server, groupId, 'settings');
  if (state !== 'accepted') dropWaiting(server, groupId, invitee);
  server.events.changed([inviter, invitee], 'groups');
}

const PENDING = `SELECT id, group_id AS groupId, inviter, invitee, state FROM group_invitations WHERE state = 'pending'`;

export function findPending({ sql }: Server, groupId: string, invitee: string): Invitation | undefined {
  return sql<Invitation>(`${PENDING} AND group_id = ? AND invitee = ?`).get(groupId, invitee);
}

/** Who is no longer a contact brings nobody into a group. */
export function cancelInvitationsBetween(server: Server, one: string, other: string): void {
  const between = server.sql<Invitation>(`${PENDING} AND inviter = ? AND invitee = ?`);
  for (const invitation of [...between.all(one, other), ...between.all(other, one)]) {
    settleInvitation(server, invitation, 'canceled');
  }
}
