/*
 * Gathers complaints into reports for administrators and keeps what was decided about them.
 * `fileComplaint` adds to an existing report or begins one, `reviewReport` sets its status and
 * appends to its history, and the reading functions turn rows into `ModerationReport` with people,
 * group title and latest review filled in. Complaints and reviews both move `updated_at`, by which
 * the list is sorted and paged.
 */
import type {
  ModerationReason,
  ModerationReport,
  ModerationReview,
  ModerationStatus,
  ModerationUser,
} from '@/net/api/records/moderation';
import { Refusal } from '../ground/refusal';
import { randomHex } from '../ground/secret';
import type { Server } from '../ground/server';
import { publishedName } from './cards';
import { personByKey } from './people';

/** What one member of a group complains about to administrators again and again, for one reason, is one report. */
export const reportTables = `
  CREATE TABLE IF NOT EXISTS complaint_reports (
    id TEXT PRIMARY KEY,
    group_id TEXT NOT NULL,
    reporter TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
    target TEXT NOT NULL,
    reason TEXT NOT NULL,
    text TEXT NOT NULL,
    last_text TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    occurrences INTEGER NOT NULL DEFAULT 1,
    status TEXT NOT NULL DEFAULT 'open',
    UNIQUE (reporter, target, group_id, reason)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS complaint_reports_by_target ON complaint_reports (target);
  CREATE INDEX IF NOT EXISTS complaint_reports_by_time ON complaint_reports (updated_at, id);
  CREATE TABLE IF NOT EXISTS complaint_reviews (
    seq INTEGER PRIMARY KEY,
    report TEXT NOT NULL REFERENCES complaint_reports ON DELETE CASCADE,
    status TEXT NOT NULL,
    note TEXT NOT NULL,
    reviewer TEXT NOT NULL,
    created_at INTEGER NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS complaint_reviews_by_report ON complaint_reviews (report);`;

type Complaint = {
  readonly reporter: string;
  readonly target: string;
  readonly groupId: string;
  readonly reason: ModerationReason;
  readonly text: string;
  readonly time: number;
};

/** Another complaint opens a report again that was closed. */
export function fileComplaint({ sql }: Server, { reporter, target, groupId, reason, text, time }: Complaint): void {
  // The first `text` is kept and only `last_text` follows the newest complaint. A report under
  // review stays so; one with any other status becomes open. Three complaints for one reason thus
  // leave one row with `occurrences` 3, and its id stays that of the first, since the new random
  // one is dropped on conflict.
  sql(
    `INSERT INTO complaint_reports (id, group_id, reporter, target, reason, text, last_text, created_at, updated_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT (reporter, target, group_id, reason) DO UPDATE
     SET last_text = excluded.last_text, updated_at = excluded.updated_at, occurrences = occurrences + 1,
       status = CASE WHEN status = 'reviewing' THEN status ELSE 'open' END`,
  ).run(randomHex(32), groupId, reporter, target, reason, text, text, time, time);
}

/**
 * A row of `REPORT`: the columns of the table and the `title` joined from the group.
 */
type ReportRow = {
  readonly id: string;
  readonly group_id: string;
  readonly title: string;
  readonly reporter: string;
  readonly target: string;
  readonly reason: ModerationReason;
  readonly text: string;
  readonly last_text: string;
  readonly created_at: number;
  readonly updated_at: number;
  readonly occurrences: number;
  readonly status: ModerationStatus;
};

type ReviewRow = {
  readonly seq: number;
  readonly status: ModerationStatus;
  readonly note: string;
  readonly reviewer: string;
  readonly created_at: number;
};

/**
 * The left join keeps reports whose group no longer exists; their title is empty.
 */
const REPORT = `SELECT complaint_reports.*, coalesce(title, '') AS title FROM complaint_reports
  LEFT JOIN group_chats ON group_chats.id = group_id`;

export type ReportFilter = {
  /** Everything when missing. */
  readonly status?: ModerationStatus;
  /** Who complained, or about whom. */
  readonly user?: string;
  /** The report behind which the page begins. */
  readonly after?: string;
  readonly limit: number;
};

/** The latest first. */
export function listReports(server: Server, { status, user, after, limit }: ReportFilter): ModerationReport[] {
  // Takes apart what `placeOf` has put together: "1700.ab" gives the time 1700 and the id "ab".
  // Without `after` both are undefined and the page begins at the top.
  const [time, id] = after?.split('.') ?? [];
  // A parameter that is null switches its condition off. Time and id are compared as a pair, in
  // the same order as they are sorted, so reports with an equal time are neither skipped nor
  // repeated between pages.
  return server
    .sql<ReportRow>(
      `${REPORT} WHERE (@status IS NULL OR status = @status) AND (@user IS NULL OR @user IN (reporter, target))
       AND (@time IS NULL OR (complaint_reports.updated_at, complaint_reports.id) < (@time, @id))
       ORDER BY complaint_reports.updated_at DESC, complaint_reports.id DESC LIMIT @limit`,
    )
    .all({
      status: status ?? null,
      user: user ?? null,
      time: time === undefined ? null : Number(time),
      id: id ?? null,
      limit,
    })
    .map(row => reportOf(server, row));
}

/**
 * Made from the last report of a page, this is the `after` of the next. Both parts are needed,
 * because several reports may share one time.
 */
export const placeOf = ({ updatedAt, id }: ModerationReport): string => `${updatedAt}.${id}`;

export function requireReport(server: Server, id: string): ModerationReport {
  const row = server.sql<ReportRow>(`${REPORT} WHERE complaint_reports.id = ?`).get(id);
  if (!row) throw new Refusal(404, 'Этой жалобы больше нет.');
  return reportOf(server, row);
}

/**
 * The status on the report is the present one, while each review stays in the history. Both get
 * the same time, and the report moves to the front of the list. The id isn't checked here;
 * `requireReport` does that.
 */
export function reviewReport(server: Server, reviewer: string, { id, status, note }: ModerationReview): void {
  const time = server.now();
  server.sql('UPDATE complaint_reports SET status = ?, updated_at = ? WHERE id = ?').run(status, time, id);
  server
    .sql('INSERT INTO complaint_reviews (report, status, note, reviewer, created_at) VALUES (?, ?, ?, ?, ?)')
    .run(id, status, note, reviewer, time);
}

/** What was decided so far, the latest first. */
export function listReviews({ sql }: Server, id: string, most: number): ReviewRow[] {
  // Sorted by `seq` and not by time, so that two reviews of the same millisecond keep their order.
  return sql<ReviewRow>(
    'SELECT seq, status, note, reviewer, created_at FROM complaint_reviews WHERE report = ? ORDER BY seq DESC LIMIT ?',
  ).all(id, most);
}

function reportOf(server: Server, row: ReportRow): ModerationReport {
  // The latest review is shown even after a new complaint has opened the report again, so an open
  // report may carry a note.
  const [review] = listReviews(server, row.id, 1);
  return {
    id: row.id,
    groupId: row.group_id,
    groupTitle: row.title,
    reporter: describePerson(server, row.reporter),
    target: describePerson(server, row.target),
    reason: row.reason,
    text: row.text,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
    status: row.status,
    occurrences: row.occurrences,
    ...(row.occurrences > 1 && { lastText: row.last_text }),
    ...(review && {
      note: review.note,
      reviewedBy: describePerson(server, review.reviewer),
      reviewedAt: review.created_at,
    }),
  };
}

/** Somebody as administrators see them. Of those who are gone only the key is known. */
export function describePerson(server: Server, publicKey: string): ModerationUser {
  // The person may be gone: a report goes with its reporter, but the target and the reviewer are
  // stored without a reference to `people`. Login and name are then empty strings, and `accountId`
  // is left out.
  const person = personByKey(server, publicKey);
  return {
    publicKey,
    ...(person && { accountId: person.accountId }),
    login: person?.login ?? '',
    name: person ? publishedName(server, publicKey) : '',
  };
}
