/*
 * Defines the records of complaints about group members and turns unknown values into them. Each
 * parser builds a new object from the fields it names, so extra members are dropped, and it throws
 * on a bad value instead of returning part of a record. Requests, receipts and reviews are refused
 * with messages of their own, while the records in the second half share one set of field readers
 * and one refusal. Large records are put together from small parsers: a page reads reports, and a
 * report reads its users. `moderationQuery` covers the other direction, where a page's
 * `nextCursor` goes back as `after`.
 */
import {
  isHex,
  isIdentifier,
  isIntegerWithin,
  isOneOf,
  isRecord,
  isTextWithin,
  type UnknownRecord,
} from '@/basics/record-checks';
import { fieldReaders, hasControlCharacters } from './field-readers';

/** What people may complain about, in the order in which it is offered. */
export const MODERATION_REASONS = [
  { id: 'spam', label: 'Спам' },
  { id: 'violence', label: 'Насилие' },
  { id: 'pornography', label: 'Порнография' },
  { id: 'fraud', label: 'Мошенничество' },
  { id: 'prohibited_goods', label: 'Запрещённые товары' },
  { id: 'extremism', label: 'Экстремизм' },
  { id: 'insult', label: 'Оскорбление' },
  { id: 'suicide', label: 'Суицид' },
  { id: 'other', label: 'Другое' },
] as const;

/**
 * Both the type `ModerationStatus` and the checks at run time come from this tuple, so a status
 * added here is accepted by both at once.
 */
const STATUSES = ['open', 'reviewing', 'resolved', 'dismissed'] as const;

export type ModerationReason = (typeof MODERATION_REASONS)[number]['id'];
export type ModerationStatus = (typeof STATUSES)[number];

/** A complaint of one member of a group about another. `groupEpoch` is the complainer's own membership. */
export type ModerationRequest = {
  id: string;
  groupId: string;
  groupEpoch: string;
  target: string;
  reason: ModerationReason;
  text: string;
};

/** `duplicate` when the server had this very complaint already. */
export type ModerationReceipt = { id: string; duplicate: boolean };

export type ModerationUser = { publicKey: string; accountId?: string; login: string; name: string };

/** All complaints of one member about another in one group. */
export type ModerationReport = {
  id: string;
  groupId: string;
  groupTitle: string;
  reporter: ModerationUser;
  target: ModerationUser;
  reason: ModerationReason;
  text: string;
  createdAt: number;
  updatedAt: number;
  status: ModerationStatus;
  /**
   * At least 1, since a report stands for one complaint or more.
   */
  occurrences: number;
  lastText?: string;
  note?: string;
  reviewedBy?: ModerationUser;
  reviewedAt?: number;
};

/** From where the next page is read; null at the end. */
export type ModerationCursor = string | null;
export type ModerationPage = { items: ModerationReport[]; nextCursor: ModerationCursor };

/** Somebody about whom many people have complained lately. */
export type ModerationAlert = { target: ModerationUser; authors: number; lastAt: number };
/**
 * `threshold` and `windowDays` are literal types, and `parseModerationAlerts` accepts just these
 * numbers. Another value from the server makes the whole reply fail, so a change has to be made in
 * the type, in the parser and on the server together.
 */
export type ModerationAlerts = {
  threshold: 4;
  windowDays: 30;
  items: ModerationAlert[];
  nextCursor?: ModerationCursor;
};

export type ModerationDetail = {
  report: ModerationReport;
  submissions: { id: string; createdAt: number; text: string; seq?: number }[];
  nextCursor?: ModerationCursor;
  reviews?: ModerationPastReview[];
};
export type ModerationPastReview = {
  seq: number;
  status: ModerationStatus;
  createdAt: number;
  note: string;
  reviewer: ModerationUser;
};

/** An administrator's decision. `reviewedAt` is the time of the one that it takes the place of, or 0. Older apps don't say it. */
export type ModerationReview = { id: string; status: ModerationStatus; note: string; reviewedAt?: number };

export type ModerationJournalItem = {
  id: string;
  reportId: string;
  groupId: string;
  groupTitle: string;
  createdAt: number;
  reporter: ModerationUser;
  target: ModerationUser;
  reason: ModerationReason;
  text: string;
  seq?: number;
  status?: ModerationStatus;
  /**
   * Holds at most two entries, as does `associationDetails`: the parser sets that bound, not the
   * type.
   */
  associations?: string[];
  associationDetails?: ModerationAssociation[];
};
export type ModerationAssociation = { role: 'author' | 'subject'; publicKey: string; accountId?: string };

export type ModerationJournal = {
  format: 'rivu-moderation-journal-v1';
  retentionDays: 30;
  exportedAt: number;
  /** Later pages are read with the first one's `until`, so that all belong to one moment. */
  until: string;
  nextCursor: ModerationCursor;
  items: ModerationJournalItem[];
};

export type ModerationFilter = {
  status?: ModerationStatus | 'all';
  user?: string;
  after?: ModerationCursor;
  until?: string;
  limit?: number;
};

export const MODERATION_TEXT_LIMIT = 4000;
const LONGEST_CURSOR = 2000;

export function isModerationReason(value: unknown): value is ModerationReason {
  return MODERATION_REASONS.some(({ id }) => id === value);
}

export function isModerationStatus(value: unknown): value is ModerationStatus {
  return isOneOf(value, STATUSES);
}

/**
 * The `!` rests on the type alone: a string cast to `ModerationReason` without
 * `isModerationReason` finds no entry, and reading `label` then throws a TypeError.
 */
export function moderationReasonLabel(reason: ModerationReason): string {
  return MODERATION_REASONS.find(({ id }) => id === reason)!.label;
}

/** The query of an administrator's list, with its "?"; empty when nothing is filtered. */
export function moderationQuery(filter: ModerationFilter = {}, largestPage = 50, takesAccountIds = false): string {
  const { status, user, after, until, limit } = filter;
  const query = new URLSearchParams();
  // 'all' is a choice of the filter and not a status, so it is expressed by leaving the parameter
  // out.
  if (status !== undefined && status !== 'all') {
    if (!isModerationStatus(status)) throw new Error('Неверный статус жалобы.');
    query.set('status', status);
  }
  // An empty string counts as no filter here, and so it does for `after` and `until`.
  if (user) {
    // The 32-digit hex form of an account id passes only for callers that set `takesAccountIds`;
    // elsewhere `user` has to be a public key.
    if (!isIdentifier(user, 64) && !(takesAccountIds && isHex(user, 32)))
      throw new Error('Неверный ключ пользователя.');
    query.set('user', user);
  }
  if (after) {
    if (!isTextWithin(after, 1, LONGEST_CURSOR)) throw new Error('Неверный указатель жалоб.');
    query.set('after', after);
  }
  if (until) {
    if (!isUntil(until)) throw new Error('Неверный указатель жалоб.');
    query.set('until', until);
  }
  // Compared with undefined, unlike the fields above, so that a limit of 0 is refused and not
  // silently ignored.
  if (limit !== undefined) {
    if (!isIntegerWithin(limit, 1, largestPage)) throw new Error('Неверный размер страницы жалоб.');
    query.set('limit', String(limit));
  }
  return query.size ? `?${query}` : '';
}

export function parseModerationRequest(value: unknown): ModerationRequest {
  // Null or a bare string becomes an empty record, whose missing fields fail the checks below.
  // Destructuring null would throw a TypeError in place of the message for the user.
  const { id, groupId, groupEpoch, target, reason, text }: UnknownRecord = isRecord(value) ? value : {};
  if (
    !isHex(id, 32) ||
    !isHex(groupId, 32) ||
    !isHex(groupEpoch, 32) ||
    !isIdentifier(target, 64) ||
    !isModerationReason(reason) ||
    typeof text !== 'string' ||
    hasControlCharacters(text)
  ) {
    throw new Error('Неверные данные жалобы.');
  }
  // Blank text gets its own message because the person can correct it, whereas the failures above
  // concern the form of the data.
  if (!text.trim()) throw new Error('Опишите ситуацию перед отправкой.');
  // The length is measured before trimming: 3,999 letters followed by two blanks make 4,001
  // characters and are refused, although the trimmed text would fit.
  if (text.length > MODERATION_TEXT_LIMIT) throw new Error('В обращении может быть не больше 4 000 символов.');
  return { id, groupId, groupEpoch, target, reason, text: text.trim() };
}

export function parseModerationReceipt(value: unknown): ModerationReceipt {
  if (!isRecord(value) || !isHex(value.id, 32) || typeof value.duplicate !== 'boolean') {
    throw new Error('Не удалось подтвердить отправку обращения. Повторите попытку.');
  }
  return { id: value.id, duplicate: value.duplicate };
}

/**
 * Unlike the text of a complaint, the note may be empty: its lower bound is 0, and a note of
 * blanks becomes an empty string.
 */
export function parseModerationReview(value: unknown): ModerationReview {
  const { id, status, note, reviewedAt }: UnknownRecord = isRecord(value) ? value : {};
  if (
    !isHex(id, 32) ||
    !isModerationStatus(status) ||
    !isTextWithin(note, 0, MODERATION_TEXT_LIMIT) ||
    hasControlCharacters(note) ||
    (reviewedAt !== undefined && !isIntegerWithin(reviewedAt, 0))
  ) {
    throw new Error('Неверные данные решения.');
  }
  // `reviewedAt` is added only when it was given, so a review from an older app keeps lacking the
  // member. Testing for undefined and not for truth preserves 0, which has a meaning of its own.
  return { id, status, note: note.trim(), ...(reviewedAt !== undefined && { reviewedAt }) };
}

// The server's own records

const refusal = () => new Error('Неверный ответ службы модерации.');
const { checked, record, key, id, integer, text, oneOf, list, optional } = fieldReaders(refusal);
/**
 * Bounds the lists of reports, alerts, submissions and past reviews. The journal has a larger
 * bound of its own.
 */
const MOST_ENTRIES = 100;

const content = (value: unknown) => text(value, MODERATION_TEXT_LIMIT);
/**
 * A time in these records is at least 1. The 0 that a `ModerationReview` may carry for "no earlier
 * decision" is therefore refused in a report, which leaves `reviewedAt` out instead.
 */
const time = (value: unknown) => integer(value, 1);
const sequence = (value: unknown) => integer(value, 0);
const reasonOf = (value: unknown) => checked(value, isModerationReason);
const statusOf = (value: unknown) => oneOf(value, STATUSES);
/**
 * Null is a valid end of the list, but a missing cursor is not. Records that may lack it read it
 * through `optional`, while pages and journals must say null outright.
 */
const cursor = (value: unknown) => checked(value, value => value === null || isTextWithin(value, 1, LONGEST_CURSOR));

export function parseModerationUser(value: unknown): ModerationUser {
  const user = record(value);
  return {
    publicKey: key(user.publicKey),
    ...optional(user, 'accountId', id),
    login: text(user.login, 200),
    name: text(user.name, 500),
  };
}

export function parseModerationReport(value: unknown): ModerationReport {
  const report = record(value);
  return {
    id: id(report.id),
    groupId: id(report.groupId),
    groupTitle: text(report.groupTitle, 500),
    reporter: parseModerationUser(report.reporter),
    target: parseModerationUser(report.target),
    reason: reasonOf(report.reason),
    text: content(report.text),
    createdAt: time(report.createdAt),
    updatedAt: time(report.updatedAt),
    status: statusOf(report.status),
    occurrences: integer(report.occurrences, 1),
    ...optional(report, 'lastText', content),
    ...optional(report, 'note', content),
    ...optional(report, 'reviewedBy', parseModerationUser),
    ...optional(report, 'reviewedAt', time),
  };
}

export function parseModerationPage(value: unknown): ModerationPage {
  const { items, nextCursor } = record(value);
  return { items: list(items, parseModerationReport, MOST_ENTRIES), nextCursor: cursor(nextCursor) };
}

export function parseModerationAlerts(value: unknown): ModerationAlerts {
  const alerts = record(value);
  return {
    threshold: oneOf(alerts.threshold, [4]),
    windowDays: oneOf(alerts.windowDays, [30]),
    items: list(alerts.items, parseAlert, MOST_ENTRIES),
    ...optional(alerts, 'nextCursor', cursor),
  };
}

/**
 * The lower bound of 4 matches `threshold`: an alert with three authors contradicts the reply's
 * own rule, and the reply is refused.
 */
function parseAlert(value: unknown): ModerationAlert {
  const { target, authors, lastAt } = record(value);
  return { target: parseModerationUser(target), authors: integer(authors, 4), lastAt: time(lastAt) };
}

/**
 * Submissions are required, even if the list is empty, while `reviews` and `nextCursor` may be
 * missing from the reply.
 */
export function parseModerationDetail(value: unknown): ModerationDetail {
  const detail = record(value);
  return {
    report: parseModerationReport(detail.report),
    submissions: list(detail.submissions, parseSubmission, MOST_ENTRIES),
    ...optional(detail, 'nextCursor', cursor),
    ...optional(detail, 'reviews', reviews => list(reviews, parsePastReview, MOST_ENTRIES)),
  };
}

function parseSubmission(value: unknown): ModerationDetail['submissions'][number] {
  const submission = record(value);
  return {
    id: id(submission.id),
    createdAt: time(submission.createdAt),
    text: content(submission.text),
    ...optional(submission, 'seq', sequence),
  };
}

function parsePastReview(value: unknown): ModerationPastReview {
  const { seq, status, createdAt, note, reviewer } = record(value);
  return {
    seq: sequence(seq),
    status: statusOf(status),
    createdAt: time(createdAt),
    note: content(note),
    reviewer: parseModerationUser(reviewer),
  };
}

/**
 * A single bad item refuses the whole journal page, so an export can't lose entries unnoticed.
 * `until` has to pass the same check as in `moderationQuery`, which means that it can be sent back
 * unchanged for the next page.
 */
export function parseModerationJournal(value: unknown): ModerationJournal {
  const journal = record(value);
  return {
    format: oneOf(journal.format, ['rivu-moderation-journal-v1']),
    retentionDays: oneOf(journal.retentionDays, [30]),
    exportedAt: time(journal.exportedAt),
    until: checked(journal.until, isUntil),
    nextCursor: cursor(journal.nextCursor),
    items: list(journal.items, parseJournalItem, 500),
  };
}

function parseJournalItem(value: unknown): ModerationJournalItem {
  const item = record(value);
  return {
    id: id(item.id),
    reportId: id(item.reportId),
    groupId: id(item.groupId),
    groupTitle: text(item.groupTitle, 500),
    createdAt: time(item.createdAt),
    reporter: parseModerationUser(item.reporter),
    target: parseModerationUser(item.target),
    reason: reasonOf(item.reason),
    text: content(item.text),
    ...optional(item, 'seq', sequence),
    ...optional(item, 'status', statusOf),
    ...optional(item, 'associations', keys => list(keys, key, 2)),
    ...optional(item, 'associationDetails', details => list(details, parseAssociation, 2)),
  };
}

function parseAssociation(value: unknown): ModerationAssociation {
  const association = record(value);
  return {
    role: oneOf(association.role, ['author', 'subject']),
    publicKey: key(association.publicKey),
    ...optional(association, 'accountId', id),
  };
}

/**
 * One to twenty decimal digits, kept as a string: twenty digits exceed what a number holds
 * exactly, and a rounded value would no longer name the same moment.
 */
function isUntil(value: unknown): value is string {
  return typeof value === 'string' && /^\d{1,20}$/.test(value);
}
