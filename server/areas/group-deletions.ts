/*
 * Answers what members ask about single messages of a common chat: deleting them for oneself or
 * for everybody, clearing the chat, marking messages read and asking who has read them. A request
 * is first tied to the caller's membership, and rows are then found and changed by that
 * membership. Deletions run inside carryOutOnce and go to withdraw or hide; either may end in
 * takeBack, which removes the message's rows for the whole group. The reply on read states and the
 * rule for withdrawing share countReaders, so both go by the same numbers.
 */
import { deleteSome } from '../ground/clearing';
import { invalid, readId, readKey, readList, readQueryInteger, readRecord } from '../ground/fields';
import { Refusal } from '../ground/refusal';
import { type Area, forPeople, OK, type Request, type Server } from '../ground/server';
import { carryOutOnce } from '../records/answered-requests';
import {
  eraseNext,
  groupDeletionTables,
  logDeletion,
  logForAll,
  type MessageRef,
  readDeletions,
  visibilityOf,
} from '../records/group-deletions';
import { findGroupFile } from '../records/group-files';
import { findMessage, findReadableRow, type SentMessage, TAKEN } from '../records/group-messages';
import { type Member, requireMember, STAYS_IN_OVER } from '../records/groups';
import { RETENTION_MS } from '../records/inbox';

/** Who has read a message of a common chat, and what is deleted of its history. */
export const groupDeletions: Area = {
  tables: groupDeletionTables,
  open(server) {
    const { sql } = server;

    /** A request about messages, from somebody in the group who means their present stay. */
    const readRequest = (body: Request['body'], key: string) => ({
      member: requireMember(server, readId(body.groupId), key, readId(body.epoch)),
      items: readList(body.items, 1, 100, item => {
        const { sender, id } = readRecord(item);
        return { sender: readKey(sender), id: readId(id) };
      }),
    });

    return {
      routes: {
        'GET /api/groups/history/deletions': forPeople(({ query }, { key }) => {
          const member = requireMember(server, readId(query.get('groupId')), key);
          return readDeletions(server, member, readQueryInteger(query.get('after') ?? '0', Number.MAX_SAFE_INTEGER));
        }),

        'POST /api/groups/history/delete': forPeople(({ body }, { key }) => {
          const { member, items } = readRequest(body, key);
          const { scope } = body;
          if (scope !== 'me' && scope !== 'all') throw invalid();
          // Checked over the whole list before anything is carried out: with nine own messages and
          // one of somebody else, none of the ten is withdrawn.
          if (scope === 'all' && items.some(({ sender }) => sender !== key)) {
            throw new Refusal(403, 'Удалить у всех можно только свои сообщения.');
          }
          carryOutOnce(server, key, body, () => {
            for (const item of items) {
              if (scope === 'all') withdraw(server, member, item);
              else hide(server, member, item);
            }
          });
          // Read after the callback and outside it, so the reply gives the present state whether
          // or not the callback ran.
          return visibilityOf(server, member);
        }),

        'POST /api/groups/history/clear': forPeople(({ body }, { key }) => {
          const member = requireMember(server, readId(body.groupId), key, readId(body.epoch));
          carryOutOnce(server, key, body, () => {
            // Clearing moves one number and leaves the rows alone. With last_seq at 57 the cutoff
            // becomes 57: rows up to 57 count as cleared for this membership, and row 58 will not.
            // Other members keep their own cutoff.
            sql('UPDATE group_members SET cutoff = last_seq, visibility = visibility + 1 WHERE membership = ?').run(
              member.membership,
            );
            server.events.changed([key], 'groups');
          });
          return visibilityOf(server, member);
        }),

        'POST /api/groups/history/read': forPeople(({ body }, { key }) => {
          const { member, items } = readRequest(body, key);
          // The test for NULL keeps the time of the first reading. A repeated report, or the same
          // message twice in one list, changes no row.
          const note = sql(
            'UPDATE group_rows SET read_at = ? WHERE message = ? AND membership = ? AND read_at IS NULL',
          );
          // This filter also writes. It drops the caller's own messages and those without a
          // readable row, then keeps an item only if its update changed a row, so authors hear of
          // a first reading and not of repeats.
          const authors = items.filter(({ sender, id }) => {
            const row = sender !== key && findReadableRow(server, member, sender, id);
            return row && note.run(server.now(), row.message, member.membership).changes > 0;
          });
          server.events.changed(
            authors.map(({ sender }) => sender),
            'groups',
          );
          return OK;
        }),

        'POST /api/groups/history/status': forPeople(({ body }, { key }) => {
          const { member, items } = readRequest(body, key);
          // A message the caller has no readable row for is left out of the reply without an
          // error, so the answer may hold fewer items than the request.
          const known = items.flatMap(({ sender, id }) => {
            const row = findReadableRow(server, member, sender, id);
            if (!row) return [];
            const { recipientCount, readCount } = countReaders(server, row.message);
            // Without the test for zero, a message with nobody left to count would pass as read by
            // all, since 0 equals 0.
            const allRead = recipientCount > 0 && readCount === recipientCount;
            const canDeleteForAll = sender === key && !allRead;
            const counts = { readStateKnown: true, allRead, recipientCount, readCount, canDeleteForAll };
            return [{ sender, author: sender, id, ...counts }];
          });
          return { epoch: member.epoch, serverTime: server.now(), items: known };
        }),

        'POST /api/groups/history/readers': forPeople(({ body }, { key }) => {
          const { member, items } = readRequest(body, key);
          // Only the first item is answered. It exists because readRequest asks for a list of at
          // least one.
          const { sender, id } = items[0]!;
          const row = findReadableRow(server, member, sender, id);
          if (!row) return { epoch: member.epoch, readStateKnown: false, recipientCount: 0, readers: [] };
          const readers = sql(
            `SELECT person AS publicKey, name, read_at AS readAt FROM group_rows JOIN group_members USING (membership)
             WHERE message = ? AND read_at IS NOT NULL AND person <> ? ORDER BY read_at`,
          ).all(row.message, sender);
          const { recipientCount } = countReaders(server, row.message);
          return { epoch: member.epoch, readStateKnown: true, recipientCount, readers };
        }),
      },
      clear: {
        group: id => deleteSome(server, `group_deletions WHERE membership IN (${STAYS_IN_OVER})`, id),
        person: key => eraseNext(server, key),
      },
    };
  },
};

/** Of those for whom it was sent, its author aside. Who has gone, or hasn't come, counts only if they have read it. */
function countReaders({ sql }: Server, message: number): { recipientCount: number; readCount: number } {
  // COUNT(read_at) skips NULL. Say two active members got the message and one of them read it,
  // while of two who left one had read it: recipientCount is 3 and readCount 2. An aggregate
  // without GROUP BY gives one row even when nothing matches, so the result is then 0 and 0, not
  // undefined.
  return sql<{ recipientCount: number; readCount: number }>(
    `SELECT COUNT(*) AS recipientCount, COUNT(read_at) AS readCount FROM group_rows JOIN group_members USING (membership)
     WHERE message = @message AND (group_members.state = 'active' OR read_at IS NOT NULL)
       AND membership <> (SELECT author FROM group_messages WHERE message = @message)`,
  ).get({ message })!;
}

/** Deletes a message for one member, on all their devices. */
function hide(server: Server, member: Member, item: MessageRef): void {
  const { groupId, person, membership } = member;
  const sent = findMessage(server, groupId, item.sender, item.id);
  const isOwn = item.sender === person;
  // Here a deletion for oneself reaches everybody. It returns early because takeBack writes its
  // own log and deletes the rows that would be marked below.
  if (sent && isOwn && isUnfinished(server, groupId, sent)) {
    takeBack(server, groupId, sent);
    return;
  }
  if (sent) {
    // MAX only raises the state. A row that was still waiting becomes TAKEN, so sentReply no
    // longer holds back the author's delivered mark because of it.
    server
      .sql(`UPDATE group_rows SET hidden = 1, state = MAX(state, ${TAKEN}) WHERE message = ? AND membership = ?`)
      .run(sent.message, membership);
  } else if (isOwn) {
    // Only the author can block an id this way; for somebody else's unknown message nothing but
    // the log entry below is made.
    refuseLater(server, member, item.id);
  }
  logDeletion(server, membership, item, 'me');
  server.events.changed([person], 'groups');
}

/** The author takes a message back, as long as somebody hasn't read it. */
function withdraw(server: Server, member: Member, item: MessageRef): void {
  const { groupId, person, membership } = member;
  const sent = findMessage(server, groupId, person, item.id);
  if (!sent) {
    refuseLater(server, member, item.id);
    logDeletion(server, membership, item, 'all');
    return;
  }
  if (sent.isWithdrawn) return;
  const { recipientCount, readCount } = countReaders(server, sent.message);
  // With two recipients and one reading, the message can still be taken back; with both, it is
  // refused, unless its file is incomplete.
  if (recipientCount > 0 && readCount === recipientCount && !isUnfinished(server, groupId, sent)) {
    throw new Refusal(409, 'Сообщение уже прочитали все. Его можно удалить только у себя.');
  }
  takeBack(server, groupId, sent);
}

/** Whether a message was announced whose file is still being uploaded. Without its author the others would wait for the rest without end. */
function isUnfinished(server: Server, groupId: string, { sender, id }: SentMessage): boolean {
  // A message without a file gives undefined here, which is not 0, so it counts as finished.
  return findGroupFile(server, groupId, sender, id)?.isComplete === 0;
}

/** Nobody has the message any more. */
function takeBack(server: Server, groupId: string, { message, sender, id }: SentMessage): void {
  const { sql } = server;
  logForAll(server, groupId, { sender, id });
  sql('DELETE FROM group_rows WHERE message = ?').run(message);
  // The emptied row stays to keep the id occupied: with the file gone too, startFile finds a
  // message without a file and refuses a new upload under that id.
  sql('UPDATE group_messages SET nonce = NULL, ciphertext = NULL, size = 0 WHERE message = ?').run(message);
  sql('DELETE FROM group_files WHERE group_id = ? AND sender = ? AND id = ?').run(groupId, sender, id);
}

/** A message that was deleted before it arrived must not come afterwards. */
function refuseLater(server: Server, { groupId, person, membership }: Member, id: string): void {
  // Callers come here only after findMessage found nothing, so the id is still free. The row holds
  // it for RETENTION_MS, with revision 0, which readPost accepts from no sender.
  const now = server.now();
  server
    .sql(
      `INSERT INTO group_messages (group_id, sender, id, author, revision, kind, created_at, expires, digest, size)
       VALUES (?, ?, ?, ?, 0, '', ?, ?, '', 0)`,
    )
    .run(groupId, person, id, membership, now, now + RETENTION_MS);
}
