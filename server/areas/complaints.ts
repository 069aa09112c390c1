/*
 * Takes a complaint of one group member about another, stores it and files it as a report. The
 * fields are checked first, then a repeat is answered from the table. Only a new complaint has to
 * pass the membership checks and the daily limit, so a client that got no answer can send the same
 * request again.
 */
import { isOneOf } from '@/basics/record-checks';
import { MODERATION_REASONS, MODERATION_TEXT_LIMIT } from '@/net/api/records/moderation';
import { invalid, readId, readKey, readText } from '../ground/fields';
import { type Area, forPeople } from '../ground/server';
import { fileComplaint, reportTables } from '../records/complaint-reports';
import { changedGroup, requireMember, wasMember } from '../records/groups';
import { idTaken } from '../records/inbox';

const REASONS = MODERATION_REASONS.map(({ id }) => id);

/** What members of a common chat complain about to those who look after the service. */
export const complaints: Area = {
  tables: `
    CREATE TABLE IF NOT EXISTS complaints (
      reporter TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
      id TEXT NOT NULL,
      group_id TEXT NOT NULL REFERENCES group_chats,
      target TEXT NOT NULL,
      reason TEXT NOT NULL,
      text TEXT NOT NULL,
      created_at INTEGER NOT NULL,
      PRIMARY KEY (reporter, id)
    ) STRICT;
    CREATE INDEX IF NOT EXISTS complaints_by_time ON complaints (created_at);
    ${reportTables}`,
  open: server => ({
    routes: {
      'POST /api/moderation/reports': forPeople(({ body }, { key }) => {
        const id = readId(body.id);
        const groupId = readId(body.groupId);
        const target = readKey(body.target);
        const { reason } = body;
        // The length is measured before trimming, so text of spaces alone gets through here and is
        // refused by the next check.
        const text = readText(body.text, 1, MODERATION_TEXT_LIMIT).trim();
        if (!isOneOf(reason, REASONS) || text === '' || target === key) throw invalid();
        const held = server
          .sql<{ target: string; reason: string; text: string }>(
            'SELECT target, reason, text FROM complaints WHERE reporter = ? AND id = ?',
          )
          .get(key, id);
        if (held) {
          // An id stands for one complaint: reusing it with another target, reason or text is
          // refused. The stored text is trimmed like the new one, so outer spaces make no
          // difference.
          if (held.target !== target || held.reason !== reason || held.text !== text) throw idTaken();
          return { id, duplicate: true };
        }
        // Comes after the search for a repeat, so a repeated request still succeeds when the
        // reporter has left the group since.
        requireMember(server, groupId, key, readId(body.groupEpoch));
        // Nobody gets away by leaving while the others write about them.
        if (!wasMember(server, groupId, target)) throw changedGroup();
        // Allows 100 new complaints a day per reporter. Repeats have returned by now and use up
        // none.
        server.tries.spend(`complaints of ${key}`, 100, 86_400_000);
        const time = server.now();
        server
          .sql('INSERT INTO complaints VALUES (?, ?, ?, ?, ?, ?, ?)')
          .run(key, id, groupId, target, reason, text, time);
        fileComplaint(server, { reporter: key, target, groupId, reason, text, time });
        return { id, duplicate: false };
      }),
    },
  }),
};
