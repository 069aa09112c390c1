/*
 * Gives a ServerClient its calls to the server's administration paths, as an object of functions
 * that take the client as `this`. A path asked without a body reads; where the same path also
 * takes a body, that call saves. Replies that have a parser are parsed before they are returned,
 * the rest go back as `unknown`, and several settings are parsed before sending too. Lists longer
 * than one reply are read in sequence: the cursor of one page asks for the next, and `until` from
 * an earlier page goes with it. Nothing is kept here between calls.
 */
import { isHex, isRecord, type UnknownRecord } from '@/basics/record-checks';
import { ServerRequestError } from '../client/request-errors';
import type { ServerClient } from '../client/server-client';
import { type CallRoutingPolicy, parseCallRoutingPolicy } from '../records/call-routing';
import { type NativeInvitationSettings, parseNativeInvitations } from '../records/install-invitations';
import {
  type AppleAdminRelease,
  type AppleAdminRequest,
  type AppleAdminRequests,
  parseAppleAdminRelease,
  parseAppleAdminRequests,
  parseAppleAdminRequestUpdate,
} from '../records/iphone-installs';
import { type MediaQualitySettings, parseMediaQualitySettings } from '../records/media-quality';
import {
  type ModerationAlerts,
  type ModerationDetail,
  type ModerationFilter,
  type ModerationJournal,
  type ModerationPage,
  type ModerationReport,
  type ModerationReview,
  moderationQuery,
  parseModerationAlerts,
  parseModerationDetail,
  parseModerationJournal,
  parseModerationPage,
  parseModerationReport,
  parseModerationReview,
} from '../records/moderation';
import {
  parseAdminQualityAccess,
  parseQualityAccessBatch,
  parseQualityAccessChanges,
  parseQualityLimits,
  type QualityAccessBatch,
  type QualityAccessChange,
  type QualityLimits,
} from '../records/quality-access';
import { parseStoryQuality, type StoryQuality } from '../records/story-quality';
import {
  type FilePolicy,
  type PersonalizedUser,
  parseFilePolicy,
  parsePersonalizedUsers,
  parseUserPolicies,
  type UserPolicies,
} from '../records/user-policies';
import { parseVoicePolicy, type VoicePolicy } from '../records/voice-policy';
import { type PageCursor, readPage } from './numbered-pages';

/** Accounts as an administrator sees them. `nextUserCursor` is missing where the server doesn't page: then these are all. */
export type AdminUsers = UnknownRecord & { users: ReturnType<typeof parseAdminQualityAccess>[] };

/** What the server recorded of its own work, without anything that people wrote. */
export type OperationalMetadataExport = {
  format: 'rivu-operational-metadata-v1';
  /**
   * Like `until` and `exportedAt`, copied from the last page that adminExport read, so it stays
   * `unknown`.
   */
  from: unknown;
  until: unknown;
  exportedAt: unknown;
  /**
   * A constant that adminExport writes itself, whatever `hours` it was asked for. The unit and the
   * snapshot mark below are fixed in the same way, not taken from a reply.
   */
  retentionDays: 30;
  timeUnit: 'Unix milliseconds (UTC)';
  usersAreCurrentSnapshot: true;
  /**
   * This list and the three below hold the items of all their pages, joined in the order of
   * reading.
   */
  users: unknown[];
  audit: unknown[];
  samples: unknown[];
  traffic: unknown[];
};

/**
 * What saveEnvelopeIdeas sends. `settings` and `items` stay `unknown` because nothing here looks
 * into them.
 */
export type EnvelopeIdeasDraft = { kind: string; revision: number; settings: unknown; items: unknown };

/**
 * Fields left out get their defaults in adminAppleRequests, so an empty filter asks for 25
 * requests from offset 0 with the status `all`.
 */
export type AppleRequestFilter = { offset?: number; limit?: number; search?: string; status?: string };

/**
 * For text and cursors that are put into a query by hand: an `&` in a search must not start
 * another parameter, so `a&b` goes as `a%26b`.
 */
const encoded = encodeURIComponent;

/** Who is an administrator, the server decides, at every call. Records that pass unchanged are read by the panel's sections. */
export const administrationOperations = {
  adminMe(this: ServerClient): Promise<unknown> {
    return this.request('/api/admin/me');
  },

  // Accounts

  /** A page of the accounts, by login, from behind `after`. `personal` leaves those with settings of their own. */
  async adminUsersPage(this: ServerClient, after = '', query = '', personal = false): Promise<AdminUsers> {
    // Spreading `false` adds nothing, so `personal` is in the query only when it is wanted.
    // `after` and `query` are sent even when empty, and URLSearchParams does the encoding.
    const parameters = new URLSearchParams({ after, query, ...(personal && { personal: '1' }) });
    let reply: unknown;
    try {
      reply = await this.request(`/api/admin/users?${parameters}`);
    } catch (error) {
      // A 404 is taken for a server that has no paged list. Only other kinds of failure, such as a
      // 500 or a lost connection, must reach the caller as they are.
      const isUnknown = error instanceof ServerRequestError && error.status === 404;
      // The overview brings all accounts and knows neither cursor nor search, so it can stand in
      // only for the plain first page. With any of the three set it would show accounts that
      // weren't asked for, and the 404 is thrown on instead.
      if (isUnknown && !after && !query && !personal) return this.adminOverview(24);
      throw error;
    }
    const { users, nextUserCursor: next }: UnknownRecord = isRecord(reply) ? reply : {};
    // A reply that is no record leaves `users` undefined and ends here as well. A page may be
    // empty and may hold 100 accounts; 101 are refused.
    if (!Array.isArray(users) || users.length > 100) throw invalidUsers();
    // The cursor is null at the end of the list, and otherwise the login of the page's last
    // account and greater than `after`. With `after` = 'bea' and a last login 'carl', only 'carl'
    // or null passes; 'bea' would make a caller read the same page for ever. An empty page has no
    // last login, so only null fits it, and a missing cursor is refused too.
    if (next !== null && (typeof next !== 'string' || next <= after || next !== users.at(-1)?.login)) {
      throw invalidUsers();
    }
    return withQualityAccess(reply);
  },

  /** The server's figures of the last hours, and all accounts in short. */
  async adminOverview(this: ServerClient, hours: number): Promise<AdminUsers> {
    // The reply has its accounts in `users` like a page of adminUsersPage, which is why both go
    // through withQualityAccess and one can replace the other.
    return withQualityAccess(await this.request(`/api/admin/overview?hours=${hours}&directory=summary`));
  },

  // Serves both directions: `admin` is the state that the account shall have afterwards, not a
  // switch.
  adminRole(this: ServerClient, publicKey: string, admin: boolean): Promise<unknown> {
    return this.request('/api/admin/role', { publicKey, admin });
  },

  adminDeleteUser(this: ServerClient, publicKey: string, login: string): Promise<unknown> {
    return this.request('/api/admin/users/delete', { publicKey, login });
  },

  async adminSaveQualityAccess(
    this: ServerClient,
    wanted: readonly QualityAccessChange[],
  ): Promise<QualityAccessBatch> {
    // The parsed changes, not the caller's, are sent and then handed to the reply's parser, so
    // that the answer is read against exactly what the server was given.
    const changes = parseQualityAccessChanges(wanted);
    const reply = await this.request('/api/admin/users/quality-access', { version: 1, changes });
    return parseQualityAccessBatch(reply, changes);
  },

  async adminPersonalizedUsers(this: ServerClient): Promise<{ items: PersonalizedUser[] }> {
    return parsePersonalizedUsers(await this.request('/api/admin/users/policies'));
  },

  async adminUserPolicies(this: ServerClient, publicKey: string): Promise<UserPolicies> {
    return parseUserPolicies(await this.request(`/api/admin/users/policy?publicKey=${encoded(publicKey)}`));
  },

  // Takes a body that the caller has put together and sends it as it is; the parser sees only the
  // policies that come back.
  async updateAdminUserPolicies(this: ServerClient, body: object): Promise<UserPolicies> {
    return parseUserPolicies(await this.request('/api/admin/users/policy', body));
  },

  /** Where accounts are at home: one, or all of them. */
  adminTerritories(this: ServerClient, publicKey?: string): Promise<unknown> {
    // An empty key counts as no key and asks for all territories, just as leaving it out does.
    return this.request(`/api/admin/territories${publicKey ? `?publicKey=${encoded(publicKey)}` : ''}`);
  },

  adminSaveTerritory(this: ServerClient, body: object): Promise<unknown> {
    return this.request('/api/admin/territories', body);
  },

  adminAgreements(this: ServerClient, query: string): Promise<unknown> {
    return this.request(`/api/admin/agreements?query=${encoded(query)}`);
  },

  /** The panels of the product's regions. */
  adminModels(this: ServerClient): Promise<unknown> {
    return this.request('/api/admin/models');
  },

  // Journal and export

  /** What administrators did. Later pages go with the first one's `until`, so that nothing shifts between them. */
  adminJournal(this: ServerClient, after: PageCursor = 0, until?: PageCursor): Promise<unknown> {
    // The first page is asked for with `after=0`, so the parameter is there in every request;
    // `until` appears only once a page has supplied it.
    return this.request(`/api/admin/journal?after=${encoded(after)}${untilParameter(until)}`);
  },

  /** The first page, with the entries of all. */
  async adminJournalExport(this: ServerClient): Promise<UnknownRecord & { items: unknown[]; nextCursor: null }> {
    // Each reply is read together with the cursor that asked for it, here 0 for the first page.
    const first = readPage(await this.adminJournal(), 0);
    let { items, nextCursor } = first;
    // Pages must be read one after another, since only a page tells where the next begins. Cursors
    // of 50, 90 and null mean three requests, with `after` at 0, 50 and 90. If one of them fails,
    // the whole export fails and no partial list is returned.
    while (nextCursor !== null) {
      // `until` stays that of the first page for the whole run, so entries written meanwhile don't
      // get into the later pages.
      const page = readPage(await this.adminJournal(nextCursor, first.until), nextCursor);
      items = items.concat(page.items);
      nextCursor = page.nextCursor;
    }
    // Other fields keep the first page's values. `items` and `nextCursor` have to come after the
    // spread, or the first page's own would replace the joined list and the null that ended the
    // loop.
    return { ...first, items, nextCursor };
  },

  async adminExport(this: ServerClient, hours: number): Promise<OperationalMetadataExport> {
    const lists = {
      users: [] as unknown[],
      audit: [] as unknown[],
      samples: [] as unknown[],
      traffic: [] as unknown[],
    };
    // Empty at the start, so the very first request goes without `until`. It lives outside both
    // loops, because the end of the window has to carry over from one kind to the next.
    let last: UnknownRecord & { until?: PageCursor } = {};
    // The kinds are also the keys of `lists`, and every one costs at least one request, even when
    // it has no items: four in all at the least.
    for (const kind of ['users', 'audit', 'samples', 'traffic'] as const) {
      // The cursor belongs to one kind and starts again at 0 for the next, while `last` goes on.
      let after: PageCursor | null = 0;
      while (after !== null) {
        const query = `hours=${hours}&kind=${kind}&after=${encoded(after)}${untilParameter(last.until)}`;
        const page = readPage(await this.request(`/api/admin/export?${query}`), after);
        lists[kind] = lists[kind].concat(page.items);
        after = page.nextCursor;
        // Must be set after each page: the next request takes its `until` from here, and so does
        // the result below.
        last = page;
      }
    }
    // The window and the time of export come from the last page of `traffic`, the kind that is
    // read last.
    return {
      format: 'rivu-operational-metadata-v1',
      from: last.from,
      until: last.until,
      exportedAt: last.exportedAt,
      retentionDays: 30,
      timeUnit: 'Unix milliseconds (UTC)',
      usersAreCurrentSnapshot: true,
      ...lists,
    };
  },

  /** What lies on the server's disk, and what could go. */
  adminStorageAudit(this: ServerClient): Promise<unknown> {
    return this.request('/api/admin/storage-audit');
  },

  // The ids are sent together with the snapshot that they were chosen from, as one request for
  // both.
  adminStorageAuditPreview(this: ServerClient, snapshotId: string, entryIds: readonly string[]): Promise<unknown> {
    return this.request('/api/admin/storage-audit/preview', { snapshotId, entryIds });
  },

  // Messages to users, and theirs to the help desk

  /** Whom a message to many would reach. */
  adminBroadcastPreview(this: ServerClient, body: object): Promise<unknown> {
    return this.request('/api/admin/broadcast/preview', body);
  },

  adminBroadcastSend(this: ServerClient, body: object): Promise<unknown> {
    return this.request('/api/admin/broadcast/send', body);
  },

  adminHelp(this: ServerClient): Promise<unknown> {
    return this.request('/api/admin/help');
  },

  adminHelpThread(this: ServerClient, user: string, before?: PageCursor): Promise<unknown> {
    // A `before` of 0 or an empty one counts as none and is left out, unlike `until`, which is
    // left out only when it is undefined.
    return this.request(`/api/admin/help/thread?user=${encoded(user)}${before ? `&before=${encoded(before)}` : ''}`);
  },

  adminHelpFile(this: ServerClient, entry: PageCursor, part: PageCursor, signal?: AbortSignal): Promise<unknown> {
    // The undefined stands in the place of the body, so that the request only reads, and the
    // signal lets the caller stop a file on its way.
    return this.request(`/api/admin/help/file?entry=${encoded(entry)}&part=${encoded(part)}`, undefined, { signal });
  },

  adminHelpReply(this: ServerClient, body: object): Promise<unknown> {
    return this.request('/api/admin/help/reply', body);
  },

  // Complaints

  async adminModerationReports(this: ServerClient, filter: ModerationFilter = {}): Promise<ModerationPage> {
    return parseModerationPage(await this.request(`/api/admin/moderation/reports${moderationQuery(filter)}`));
  },

  async adminModerationAlerts(this: ServerClient, after?: string | null): Promise<ModerationAlerts> {
    // Null, undefined and an empty string all ask from the beginning, so a caller can hand in a
    // cursor that it doesn't have yet.
    const query = after ? `?after=${encoded(after)}` : '';
    return parseModerationAlerts(await this.request(`/api/admin/moderation/alerts${query}`));
  },

  async adminModerationReport(this: ServerClient, id: string, after?: string | null): Promise<ModerationDetail> {
    // Checked before anything is sent. Since only hex digits pass, the id can go into the query
    // below without encoding.
    if (!isHex(id, 32)) throw new Error('Неверные данные жалобы.');
    const query = `id=${id}${after ? `&after=${encoded(after)}` : ''}`;
    return parseModerationDetail(await this.request(`/api/admin/moderation/report?${query}`));
  },

  async adminModerationReview(this: ServerClient, review: ModerationReview): Promise<{ report: ModerationReport }> {
    const reply = await this.request('/api/admin/moderation/review', parseModerationReview(review));
    // A reply that is no record gives the parser undefined instead of failing on the property
    // access, so the parser decides on both cases.
    return { report: parseModerationReport(isRecord(reply) ? reply.report : undefined) };
  },

  async adminModerationJournal(this: ServerClient, filter: ModerationFilter = {}): Promise<ModerationJournal> {
    // The same filter type serves the reports, but the query is built here with two arguments
    // more, so both lists need not get the same query for the same filter.
    const query = moderationQuery(filter, 500, true);
    return parseModerationJournal(await this.request(`/api/admin/moderation/journal${query}`));
  },

  // The server's settings

  async getAdminStoryPolicy(this: ServerClient): Promise<StoryQuality> {
    return parseStoryQuality(await this.request('/api/admin/story-policy'));
  },

  async updateAdminStoryPolicy(this: ServerClient, policy: StoryQuality): Promise<StoryQuality> {
    // The policy goes through one parser on the way out and on the way back. What the caller gets
    // is the server's answer, not the policy that was handed in.
    return parseStoryQuality(await this.request('/api/admin/story-policy', parseStoryQuality(policy)));
  },

  async getAdminMediaPolicy(this: ServerClient): Promise<MediaQualitySettings> {
    return parseMediaQualitySettings(await this.request('/api/admin/media-policy'));
  },

  async updateAdminMediaPolicy(this: ServerClient, settings: MediaQualitySettings): Promise<MediaQualitySettings> {
    // Parsed on a line of its own before the request, so settings that the parser rejects never
    // reach the server.
    const sound = parseMediaQualitySettings(settings);
    return parseMediaQualitySettings(await this.request('/api/admin/media-policy', sound));
  },

  async getAdminVoicePolicy(this: ServerClient): Promise<VoicePolicy> {
    return parseVoicePolicy(await this.request('/api/admin/voice-policy'));
  },

  async updateAdminVoicePolicy(this: ServerClient, policy: VoicePolicy): Promise<VoicePolicy> {
    return parseVoicePolicy(await this.request('/api/admin/voice-policy', parseVoicePolicy(policy)));
  },

  async getAdminCallRouting(this: ServerClient): Promise<CallRoutingPolicy> {
    return parseCallRoutingPolicy(await this.request('/api/admin/call-routing'));
  },

  async updateAdminCallRouting(this: ServerClient, policy: CallRoutingPolicy): Promise<CallRoutingPolicy> {
    return parseCallRoutingPolicy(await this.request('/api/admin/call-routing', parseCallRoutingPolicy(policy)));
  },

  async getAdminQualityLimits(this: ServerClient): Promise<QualityLimits> {
    return parseQualityLimits(await this.request('/api/admin/quality-limits'));
  },

  async updateAdminQualityLimits(this: ServerClient, limits: QualityLimits): Promise<QualityLimits> {
    return parseQualityLimits(await this.request('/api/admin/quality-limits', parseQualityLimits(limits)));
  },

  async getAdminFilePolicy(this: ServerClient): Promise<FilePolicy> {
    return parseFilePolicy(await this.request('/api/admin/file-policy'));
  },

  // Unlike the voice, routing and limit updates, this takes any object and leaves the judgement of
  // it to the server.
  async updateAdminFilePolicy(this: ServerClient, body: object): Promise<FilePolicy> {
    return parseFilePolicy(await this.request('/api/admin/file-policy', body));
  },

  async getAdminNativeInvitations(this: ServerClient): Promise<NativeInvitationSettings> {
    return parseNativeInvitations(await this.request('/api/admin/native-invitations'));
  },

  async updateAdminNativeInvitations(this: ServerClient, body: object): Promise<NativeInvitationSettings> {
    return parseNativeInvitations(await this.request('/api/admin/native-invitations', body));
  },

  /** From which mailbox the codes come. Its password is only ever sent, never read. */
  getAdminEmailSender(this: ServerClient): Promise<unknown> {
    return this.request('/api/admin/email-sender');
  },

  updateAdminEmailSender(this: ServerClient, body: object): Promise<unknown> {
    return this.request('/api/admin/email-sender', body);
  },

  // Ideas for envelopes

  adminEnvelopeIdeas(this: ServerClient, kind: string): Promise<unknown> {
    return this.request(`/api/admin/together/ideas?kind=${encoded(kind)}`);
  },

  saveEnvelopeIdeas(this: ServerClient, { kind, revision, settings, items }: EnvelopeIdeasDraft): Promise<unknown> {
    // The fields are named one by one, so anything else that the caller's object carries isn't
    // sent.
    return this.request('/api/admin/together/ideas', { kind, revision, settings, items });
  },

  // Sends no ideas, only their kind and revision: changes that haven't gone through
  // saveEnvelopeIdeas are not part of this request.
  publishEnvelopeIdeas(this: ServerClient, kind: string, revision: number): Promise<unknown> {
    return this.request('/api/admin/together/ideas/publish', { kind, revision });
  },

  // Installing on iPhones

  async adminAppleRequests(this: ServerClient, filter: AppleRequestFilter = {}): Promise<AppleAdminRequests> {
    const { offset = 0, limit = 25, search = '', status = 'all' } = filter;
    // An empty search yields an empty string and so no `q` at all. With no filter the query is
    // `offset=0&limit=25&status=all`.
    const query = `offset=${offset}&limit=${limit}&status=${encoded(status)}${search && `&q=${encoded(search)}`}`;
    return parseAppleAdminRequests(await this.request(`/api/admin/apple/requests?${query}`));
  },

  async updateAdminAppleRequest(this: ServerClient, body: object): Promise<{ version: 1; request: AppleAdminRequest }> {
    return parseAppleAdminRequestUpdate(await this.request('/api/admin/apple/request-note', body));
  },

  async adminAppleRelease(this: ServerClient): Promise<AppleAdminRelease> {
    return parseAppleAdminRelease(await this.request('/api/admin/apple/release'));
  },

  async adminAppleActivateRelease(this: ServerClient, body: object): Promise<AppleAdminRelease> {
    return parseAppleAdminRelease(await this.request('/api/admin/apple/release/activate', body));
  },
};

/**
 * Parses every account in `users` and keeps the reply's other fields, such as the cursor or the
 * overview's figures, unchanged. A reply without a list of users is an error, not an empty list.
 */
function withQualityAccess(reply: unknown): AdminUsers {
  if (!isRecord(reply) || !Array.isArray(reply.users)) throw invalidUsers();
  return { ...reply, users: reply.users.map(parseAdminQualityAccess) };
}

/**
 * Begins with `&` because it always follows other parameters. Only undefined leaves it out: a
 * cursor of 0 still gives `&until=0`.
 */
function untilParameter(until: PageCursor | undefined): string {
  return until === undefined ? '' : `&until=${encoded(until)}`;
}

/**
 * Returns the error and leaves the `throw` to the callers, so that TypeScript sees there that the
 * code ends and narrows the types after it.
 */
function invalidUsers(): Error {
  return new Error('Неверные данные списка пользователей.');
}
