/*
 * Lets an invited person see and decide invitations to groups, and lets the inviter follow the
 * outcome until they acknowledge it. Accepting adds the member and then settles the invitation;
 * declining only settles it. The inviter's list shows a row while its `state` differs from its
 * `seen`, and the acknowledgement either brings the two together or deletes the row. When two
 * people stop being a pair, the invitations between them are canceled.
 */
import { readFlag, readId } from '../ground/fields';
import { Refusal } from '../ground/refusal';
import { type Area, forPeople, OK } from '../ground/server';
import { publishedName } from '../records/cards';
import { cancelInvitationsBetween, type Invitation, settleInvitation } from '../records/group-invitations';
import { addMember } from '../records/groups';

const MOST_LISTED = 100;

/** People join a group by their own decision, and whoever asked them learns of it. */
export const groupInvitations: Area = {
  open(server) {
    const { sql } = server;

    return {
      routes: {
        // Of somebody whom a person has blocked they hear nothing, and who has left a group hears nothing more of it.
        'GET /api/groups/invitations': forPeople((_request, { key }) => {
          const rows = sql<Invitation & { title: string; createdAt: number }>(
            `SELECT group_invitations.id, group_id AS groupId, inviter, invitee, state, title,
               group_invitations.created_at AS createdAt
             FROM group_invitations JOIN group_chats ON group_chats.id = group_id
             WHERE (invitee = @key AND state = 'pending'
                 AND NOT EXISTS (SELECT 1 FROM blocks WHERE owner = @key AND peer = inviter))
               OR (inviter = @key AND state IS NOT seen AND EXISTS (
                 SELECT 1 FROM group_members
                 WHERE group_members.group_id = group_invitations.group_id AND person = @key AND state = 'active'))
             ORDER BY invitee = @key DESC, group_invitations.rowid LIMIT ${MOST_LISTED}`,
          ).all({ key });
          const items = rows.map(({ id, groupId, inviter, invitee, state, title, createdAt }) => ({
            ...{ id, groupId, direction: invitee === key ? 'incoming' : 'outgoing', state, title, createdAt },
            peerName: publishedName(server, invitee === key ? inviter : invitee),
          }));
          return { items };
        }),

        'POST /api/groups/invitations/decision': forPeople(({ body }, { key }) => {
          const state = readFlag(body.accept) ? 'accepted' : 'declined';
          const invitation = sql<Invitation>(
            `SELECT id, group_id AS groupId, inviter, invitee, state FROM group_invitations WHERE id = ? AND invitee = ?`,
          ).get(readId(body.id), key);
          // Must come before the check for pending: a repeated acceptance would otherwise end in a
          // 409 although the person has joined.
          if (invitation?.state === state) return OK;
          if (invitation?.state !== 'pending') {
            if (state === 'declined') return OK;
            throw new Refusal(409, 'Приглашение больше не действует.');
          }
          // The member is added first, so if that throws, the invitation isn't settled as
          // accepted.
          if (state === 'accepted') addMember(server, invitation.groupId, key);
          settleInvitation(server, invitation, state);
          return OK;
        }),

        // The outcome has been seen; what is still pending will be told of again once it is decided.
        'POST /api/groups/invitations/ack': forPeople(({ body }, { key }) => {
          // The state that the inviter saw is part of the condition. If they acknowledge `pending`
          // just after it became `accepted`, no row matches and the outcome stays listed.
          const own = 'WHERE id = ? AND inviter = ? AND state = ?';
          const of = [readId(body.id), key, String(body.state)];
          if (body.state === 'pending') sql(`UPDATE group_invitations SET seen = state ${own}`).run(...of);
          else sql(`DELETE FROM group_invitations ${own}`).run(...of);
          return OK;
        }),
      },
      after: { pairEnded: (one, other) => cancelInvitationsBetween(server, one, other) },
    };
  },
};
