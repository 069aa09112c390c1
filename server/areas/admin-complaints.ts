/*
 * Shows administrators the complaints about people and takes their decisions. Single complaints
 * are rows of `complaints`, and those with the same reporter, target, chat and reason belong to
 * one report, which is what gets reviewed. Lists are read with one row more than a page holds, and
 * that row only tells whether a next cursor is due. Cursors and numbers from the query are checked
 * here before they reach SQL, and the people in alerts, reviews and the journal are described just
 * before the answer leaves.
 */
import { isHex, isIntegerWithin } from '@/basics/record-checks';
import { isModerationStatus, type ModerationReason, parseModerationReview } from '@/net/api/records/moderation';
import { invalid, readId, readKey } from '../ground/fields';
import { Refusal } from '../ground/refusal';
import type { Area, Request, Server } from '../ground/server';
import { forAdministrators, JOURNAL_MS, noteAction } from '../records/administrators';
import {
  describePerson,
  listReports,
  listReviews,
  placeOf,
  requireReport,
  reviewReport,
} from '../records/complaint-reports';

/**
 * The size of a page when no limit is asked for, and the most that a page of reports may hold.
 */
const PAGE = 50;
const LONGEST_JOURNAL_PAGE = 500;
const MOST_REVIEWS = 100;
/** So many different people have to complain about somebody before administrators are told. */
const ALARMING = 4;

/**
 * `seq` is the rowid, which both orders the complaints and serves as their cursor.
 */
type Submission = {
  readonly seq: number;
  readonly id: string;
  readonly text: string;
  readonly createdAt: number;
};

type JournalRow = Submission & {
  readonly reportId: string;
  readonly groupId: string;
  readonly groupTitle: string;
  readonly reporter: string;
  readonly target: string;
  readonly reason: ModerationReason;
  readonly status: string;
};

/** What members of common chats have complained about, and what was decided. */
export const adminComplaints: Area = {
  open(server) {
    const { sql } = server;
    return {
      routes: {
        'GET /api/admin/moderation/reports': forAdministrators(server, ({ query }) => {
          const status = query.get('status') ?? undefined;
          const after = query.get('after') ?? undefined;
          if (status !== undefined && !isModerationStatus(status)) throw invalid();
          if (after !== undefined && !/^\d{1,15}\.[0-9a-f]{32}$/.test(after)) throw invalid();
          const limit = readLimit(query, PAGE);
          const items = listReports(server, {
            ...(status && { status }),
            ...(query.has('user') && { user: readKey(query.get('user')) }),
            ...(after && { after }),
            limit: limit + 1,
          });
          // With a limit of 50, a 51st row means that more follow. The cursor is made from the
          // 50th, the last one shown, so that the next page begins with the row held back.
          return { items: items.slice(0, limit), nextCursor: items.length > limit ? placeOf(items[limit - 1]!) : null };
        }),

        'GET /api/admin/moderation/alerts': forAdministrators(server, ({ query }) => {
          // Here the cursor is an offset: the first page skips 0 rows and hands out 50 for the
          // next.
          const passed = readNumber(query.get('after'));
          // Distinct reporters count, not complaints: ten from one person are one author, and a
          // target appears from the fourth author on.
          const found = sql<{ target: string; authors: number; lastAt: number }>(
            `SELECT target, COUNT(DISTINCT reporter) AS authors, MAX(created_at) AS lastAt FROM complaints
             WHERE created_at > ? GROUP BY target HAVING authors >= ${ALARMING}
             ORDER BY lastAt DESC, target LIMIT ${PAGE + 1} OFFSET ?`,
          ).all(server.now() - JOURNAL_MS, passed);
          return {
            threshold: ALARMING,
            windowDays: 30,
            items: found.slice(0, PAGE).map(alert => ({ ...alert, target: describePerson(server, alert.target) })),
            nextCursor: found.length > PAGE ? String(passed + PAGE) : null,
          };
        }),

        'GET /api/admin/moderation/report': forAdministrators(server, ({ query }) => {
          const report = requireReport(server, readId(query.get('id')));
          // A report has no list of its complaints, so they are found by the four columns that
          // make them one report, the oldest first.
          const found = sql<Submission>(
            `SELECT rowid AS seq, id, text, created_at AS createdAt FROM complaints
             WHERE reporter = ? AND target = ? AND group_id = ? AND reason = ? AND rowid > ?
             ORDER BY rowid LIMIT ${PAGE + 1}`,
          ).all(
            report.reporter.publicKey,
            report.target.publicKey,
            report.groupId,
            report.reason,
            readNumber(query.get('after')),
          );
          const submissions = found.slice(0, PAGE);
          return {
            report,
            submissions,
            nextCursor: found.length > PAGE ? String(submissions.at(-1)!.seq) : null,
            reviews: listReviews(server, report.id, MOST_REVIEWS).map(
              ({ reviewer, created_at: createdAt, ...review }) => ({
                ...review,
                createdAt,
                reviewer: describePerson(server, reviewer),
              }),
            ),
          };
        }),

        'POST /api/admin/moderation/review': forAdministrators(server, ({ body }, caller) => {
          const review = readReview(body);
          // A report without a decision counts as reviewed at 0, so a first review can be compared
          // in the same way as a later one.
          const { reviewedAt = 0 } = requireReport(server, review.id);
          // The form sends the time of the decision it was opened with. If the report has another
          // time by now, somebody decided in between and would be overruled unseen. A review that
          // names no time skips the comparison.
          if ((review.reviewedAt ?? reviewedAt) !== reviewedAt) {
            throw new Refusal(409, 'Другой администратор уже принял решение. Откройте жалобу снова.');
          }
          reviewReport(server, caller.key, review);
          noteAction(server, caller, 'complaint-review');
          // Read again, so that the answer has the report as it is after the review.
          return { report: requireReport(server, review.id) };
        }),

        'GET /api/admin/moderation/journal': forAdministrators(server, ({ query }) => journalPage(server, query)),
      },
    };
  },
};

/** Every single complaint of the last days, the latest first. All pages are of the moment at which the first was read. */
function journalPage(server: Server, query: Request['query']): object {
  const now = server.now();
  const limit = readLimit(query, LONGEST_JOURNAL_PAGE);
  // An aggregate gives a row even for an empty table, with null in it, which becomes 0.
  const newest = server.sql<{ seq: number | null }>('SELECT MAX(rowid) AS seq FROM complaints').get()!.seq ?? 0;
  // Complaints that arrive during paging have higher rowids than `until` and stay out, provided
  // that the caller sends it back with each page.
  const until = query.has('until') ? readNumber(query.get('until')) : newest;
  const found = server
    .sql<JournalRow>(
      `SELECT complaints.rowid AS seq, complaints.id, complaints.text, complaints.created_at AS createdAt,
         complaints.group_id AS groupId, coalesce(title, '') AS groupTitle, complaints.reporter, complaints.target,
         complaints.reason, complaint_reports.id AS reportId, status
       FROM complaints JOIN complaint_reports USING (reporter, target, group_id, reason)
         LEFT JOIN group_chats ON group_chats.id = complaints.group_id
       WHERE complaints.rowid <= @last AND complaints.created_at > @since
         AND (@user IS NULL OR @user IN (complaints.reporter, complaints.target))
       ORDER BY complaints.rowid DESC LIMIT @most`,
    )
    .all({
      last: query.has('after') ? readNumber(query.get('after')) - 1 : until,
      since: now - JOURNAL_MS,
      user: readPerson(server, query.get('user')),
      most: limit + 1,
    });
  const items = found.slice(0, limit);
  return {
    format: 'rivu-moderation-journal-v1',
    retentionDays: 30,
    exportedAt: now,
    until: String(until),
    nextCursor: found.length > limit ? String(items.at(-1)!.seq) : null,
    items: items.map(item => ({
      ...item,
      reporter: describePerson(server, item.reporter),
      target: describePerson(server, item.target),
    })),
  };
}

/** By their key, or by the id of their account. */
function readPerson({ sql }: Server, value: string | null): string | null {
  // 32 hex digits are an account id, and anything else must be a key. An id that nobody has is
  // returned as it is, because null would switch the filter off and list the complaints about
  // everybody.
  if (value === null || !isHex(value, 32)) return value === null ? null : readKey(value);
  return sql<{ key: string }>('SELECT key FROM people WHERE account_id = ?').get(value)?.key ?? value;
}

function readLimit(query: Request['query'], most: number): number {
  // A limit of 0 or one above `most` is refused, not adjusted.
  const limit = query.has('limit') ? readNumber(query.get('limit')) : PAGE;
  if (!isIntegerWithin(limit, 1, most)) throw invalid();
  return limit;
}

function readNumber(text: string | null): number {
  // A missing value passes and becomes 0, as `Number(null)` does. Fifteen digits stay below 2^53,
  // so the number is exact.
  if (text !== null && !/^\d{1,15}$/.test(text)) throw invalid();
  return Number(text);
}

function readReview(value: unknown) {
  // Whatever the parser throws becomes the ordinary refusal of an invalid request.
  try {
    return parseModerationReview(value);
  } catch {
    throw invalid();
  }
}
