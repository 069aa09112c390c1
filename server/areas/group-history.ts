/*
 * Takes in sealed messages for common chats, hands them out through inbox and history, and keeps
 * how far each member's copy has come. A post is read, compared with what was sent before, checked
 * against the present members and only then stored; sentReply answers from the stored rows.
 * Acknowledgements raise the state of a member's row, and sentReply turns those states into
 * delivered and rejected. Opening the area runs keepWaiting once, and upkeep repeats it when
 * nextLook has passed.
 */
import { areDistinct, isOneOf } from '@/basics/record-checks';
import { within } from '@/basics/within';
import { deleteSome } from '../ground/clearing';
import {
  invalid,
  readBox,
  readId,
  readInteger,
  readKey,
  readList,
  readQueryInteger,
  readRecord,
} from '../ground/fields';
import { type Area, forPeople, OK, type Request, type Server } from '../ground/server';
import { readDeletions, visibilityOf } from '../records/group-deletions';
import { requireUploaded } from '../records/group-files';
import {
  ANNOUNCED,
  findMessage,
  type GroupPost,
  groupMessageTables,
  isRepeated,
  keepWaiting,
  postToGroup,
  REJECTED,
  readGroupInbox,
  readHistory,
  TAKEN,
} from '../records/group-messages';
import {
  changedGroup,
  findMember,
  listInvited,
  listMembers,
  type Member,
  requireMember,
  requireSeen,
  STAYS_IN_OVER,
} from '../records/groups';
import { RETENTION_MS } from '../records/inbox';
import { countTraffic } from '../records/traffic';

const KINDS = ['text', 'voice', 'attachment', 'receipt', 'reaction'];
/** Hex characters of the longest content, and of the key to it that each member gets. */
const LONGEST_PAYLOAD = 1_400_000;
const LONGEST_CAPSULE = 8192;
/**
 * Since requireAudience wants a capsule for each member, this also bounds how many members a
 * message can go to.
 */
const MOST_CAPSULES = 2000;
/** It looks at everything that would end within days. */
const LOOK_MS = 12 * 60 * 60_000;
const HIGHEST_SEQ = Number.MAX_SAFE_INTEGER;

/** Messages of common chats, from their sending to the last device that reads them. */
export const groupHistory: Area = {
  tables: groupMessageTables,
  expiring: ['group_messages'],
  holdings: [
    {
      table: 'group_messages',
      owner: message => `${message}.sender`,
      bytes: message => `${message}.size`,
      // A message that was taken back has NULL as its ciphertext, and length of NULL is NULL, so
      // it is counted as 0.
      length: message => `coalesce(length(${message}.ciphertext), 0)`,
    },
  ],
  open(server) {
    const { sql } = server;
    // Before anything is cleared away: the server may have been off for weeks.
    keepWaiting(server);
    let nextLook = server.now() + LOOK_MS;

    return {
      routes: {
        'POST /api/groups/history/send': forPeople(({ body }, { key }) => {
          const author = requireMember(server, readId(body.groupId), key);
          const post = readPost(body);
          const file = body.file === undefined ? undefined : readRecord(body.file);
          // Must be settled before postToGroup stores the message. A repeated post skips the
          // audience check, the storing and the traffic count, so a sender whose first reply got
          // lost still gets one, even if members have changed in between.
          const isNew = !isRepeated(server, author, post);
          const readers = isNew ? requireAudience(server, author, post) : [];
          // Stands before the storing, so that a post whose file is refused never reaches the
          // readers.
          if (file) requireUploaded(server, author, post.id, file, body.early === true);
          if (isNew) postToGroup(server, author, readers, post);
          if (isNew && post.kind === 'text') countTraffic(server, 'text', post.payload.ciphertext.length);
          return sentReply(server, author, post.id);
        }),

        'GET /api/groups/history/inbox': forPeople((_request, { key }) => ({ items: readGroupInbox(server, key) })),

        // A chat whose membership has ended meanwhile is left out: its device learns that from the list of groups.
        'POST /api/groups/history/delivery-snapshot': forPeople(({ body }, { key }) => {
          const rooms = readList(body.rooms, 0, 100, room => {
            const { groupId, epoch, after } = readRecord(room);
            return { groupId: readId(groupId), epoch: readId(epoch), after: readInteger(after, 0) };
          });
          if (!areDistinct(rooms.map(({ groupId }) => groupId))) throw invalid();
          const deletions = rooms.flatMap(({ groupId, epoch, after }) => {
            const member = findMember(server, groupId, key);
            // An epoch that differs from the present one means another stay in the group; its
            // cursor is not applied to this one.
            return member?.epoch === epoch ? [{ groupId, ...readDeletions(server, member, after) }] : [];
          });
          return { ...(body.inbox === true && { items: readGroupInbox(server, key) }), deletions };
        }),

        'POST /api/groups/history/ack': forPeople(({ body }, { key }) => {
          const items = readList(body.items, 1, 1000, item => {
            const { groupId, sender, id, headerOnly, rejected } = readRecord(item);
            // If an item carries both flags, rejected wins. With neither, the message counts as
            // fully taken.
            const state = rejected === true ? REJECTED : headerOnly === true ? ANNOUNCED : TAKEN;
            return { groupId: readId(groupId), sender: readKey(sender), id: readId(id), state };
          });
          for (const { groupId, sender, id, state } of items) {
            const message = findMessage(server, groupId, sender, id)?.message;
            const member = findMember(server, groupId, key);
            // An unknown message or a chat the caller is no longer in is passed over, so one stale
            // item doesn't keep the rest from being recorded.
            if (!message || !member) continue;
            // Several devices may report in any order. MAX keeps the furthest state, so a late,
            // lower report changes nothing.
            sql('UPDATE group_rows SET state = MAX(state, ?) WHERE message = ? AND membership = ?').run(
              state,
              message,
              member.membership,
            );
          }
          return OK;
        }),

        'GET /api/groups/history': forPeople(({ query }, { key }) => {
          const member = requireMember(server, readId(query.get('groupId')), key);
          // A missing parameter stays undefined and is not turned into 0: deletionAfter=0 asks for
          // deletions from the start, while leaving it out brings none.
          const cursor = (name: string) => {
            const text = query.get(name);
            return text === null ? undefined : readQueryInteger(text, HIGHEST_SEQ);
          };
          const deletionAfter = cursor('deletionAfter');
          // Without a limit 50 items are asked for; a given one is kept between 1 and 100.
          const limit = within(cursor('limit') ?? 50, 1, 100);
          const { items, first, last, hasMore } = readHistory(server, member, {
            limit,
            before: cursor('before'),
            after: cursor('after'),
          });
          return {
            ...visibilityOf(server, member),
            items,
            ...(first !== undefined && { beforeCursor: first, afterCursor: last }),
            hasMore,
            serverTime: server.now(),
            retentionDays: RETENTION_MS / 86_400_000,
            ...(deletionAfter !== undefined && { deletions: readDeletions(server, member, deletionAfter) }),
          };
        }),
      },
      clear: {
        group: id => deleteSome(server, `group_messages WHERE author IN (${STAYS_IN_OVER})`, id),
        place: (membership, through) =>
          deleteSome(server, 'group_rows WHERE membership = ? AND seq <= ?', membership, through),
        person: key =>
          deleteSome(
            server,
            `group_rows WHERE membership IN (SELECT membership FROM group_members WHERE person = ? AND state = 'invited')`,
            key,
          ),
      },
      upkeep() {
        // May be called as often as one likes. The time moves on only after keepWaiting has
        // returned, so if that throws, the next call tries again.
        if (server.now() < nextLook) return;
        keepWaiting(server);
        nextLook = server.now() + LOOK_MS;
      },
    };
  },
};

function readPost(body: Request['body']): GroupPost {
  if (!isOneOf(body.kind, KINDS)) throw invalid();
  return {
    id: readId(body.id),
    revision: readInteger(body.revision, 1),
    kind: body.kind,
    payload: readBox(readRecord(body.payload), LONGEST_PAYLOAD),
    capsules: readList(body.capsules, 1, MOST_CAPSULES, item => {
      const capsule = readRecord(item);
      return { recipient: readKey(capsule.recipient), ...readBox(capsule, LONGEST_CAPSULE) };
    }),
  };
}

/**
 * Whoever seals a message must know who is there: everybody gets it, and nobody who has come or returned since. Those whom its
 * author knows to be invited have it waiting. A receipt is for one author, and for nobody when that one has left.
 */
function requireAudience(server: Server, author: Member, post: GroupPost): Member[] {
  requireSeen(server, author.groupId, post.revision, 'audience');
  // The two lists are kept apart because members must all be named, while the invited may be
  // missing from the capsules.
  const members = listMembers(server, author.groupId);
  const readers = [...members, ...listInvited(server, author.groupId)];
  const people = new Set(readers.map(({ person }) => person));
  const named = new Set(post.capsules.map(({ recipient }) => recipient));
  // With members A, B and C, D invited and A writing, a text for A, B, C passes, and so does one
  // for all four; one for A and B alone fails. A receipt may name A and B, or just A.
  const isWhole = post.kind === 'receipt' ? named.size <= 2 : members.every(({ person }) => named.has(person));
  // A recipient named twice makes the set smaller than the list, as three capsules for two people,
  // and is refused. The author needs a capsule too.
  const isSound = named.size === post.capsules.length && named.has(author.person);
  if (!isWhole || !isSound || ![...named].every(person => people.has(person))) throw changedGroup();
  return readers;
}

/**
 * Needs the message to be stored already and the author to have a row of their own: both lookups
 * rely on it without a check.
 */
function sentReply(server: Server, { groupId, person, membership }: Member, id: string): object {
  const { message, createdAt, expires } = findMessage(server, groupId, person, id)!;
  // Whoever cleared the chat past this message will not fetch it any more. With seq 12 and cutoff
  // 12 the row counts as TAKEN; with cutoff 11 its own state is used. Otherwise such a member
  // would hold back delivered.
  const rows = server
    .sql<{ membership: number; seq: number; state: number }>(
      `SELECT membership, seq, iif(seq > cutoff, group_rows.state, ${TAKEN}) AS state
       FROM group_rows JOIN group_members USING (membership) WHERE message = ?`,
    )
    .all(message);
  // The author's own row is left aside, as it says nothing about delivery. With no other rows,
  // every is true and the message counts as delivered at once; a single rejecting member is enough
  // for rejected.
  const others = rows.filter(row => row.membership !== membership);
  return {
    seq: rows.find(row => row.membership === membership)!.seq,
    createdAt,
    expiresAt: expires,
    ...(others.every(({ state }) => state >= TAKEN) && { delivered: true }),
    ...(others.some(({ state }) => state === REJECTED) && { rejected: true }),
  };
}
