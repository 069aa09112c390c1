import { isIntegerWithin, isRecord, isTime, type UnknownRecord } from '@/basics/record-checks';
import { wrongReply } from '@/basics/wrong-reply';
import type { AdminUsers } from '@/net/api/operations/administration';

/** An account as administrators see it. */
export type AdminUser = {
  readonly publicKey: string;
  readonly accountId: string;
  /** Empty for somebody who joined by a link. */
  readonly login: string;
  readonly admin: boolean;
  readonly lastSeen?: number;
  /** The platform of the last connection. */
  readonly client?: string;
  readonly appVersions: unknown;
  readonly region: string;
  readonly city: string;
  readonly dedicatedClient: boolean;
  readonly qualityRevision: number;
};

/** A page of the accounts, or all of them from an older server. */
export type AdminUserList = {
  /** The administrator who reads it. */
  readonly self: string;
  /** The login of the support's account: it can't be deleted. Empty where it has none. */
  readonly supportLogin: string;
  readonly users: readonly AdminUser[];
  readonly isPaged: boolean;
  /** From where the next page is read. */
  readonly next?: string;
};

const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');

export function parseUserList(reply: AdminUsers): AdminUserList {
  const { self, supportLogin, users, nextUserCursor: next } = reply;
  return {
    self: textOf(self),
    supportLogin: textOf(supportLogin),
    users: users.map(parseUser),
    isPaged: next !== undefined,
    ...(typeof next === 'string' && next !== '' && { next }),
  };
}

function parseUser(row: AdminUsers['users'][number]): AdminUser {
  const { lastSeen, client, appVersions, dedicatedClient, qualityRevision } = row;
  return {
    publicKey: textOf(row.publicKey),
    accountId: textOf(row.accountId),
    login: textOf(row.login),
    admin: row.admin === true,
    ...(isTime(lastSeen) && lastSeen > 0 && { lastSeen }),
    ...(typeof client === 'string' && client !== '' && { client }),
    appVersions,
    region: textOf(row.region),
    city: textOf(row.city),
    dedicatedClient,
    qualityRevision,
  };
}

/** How an account is called where it must not be taken for another: its login, or else the start of its key. */
export function accountName({ login, publicKey }: Pick<AdminUser, 'login' | 'publicKey'>): string {
  return login || publicKey.slice(0, 12);
}

/** Where an account is at home. Only messages to a region or city go by it. */
export type Territory = {
  readonly publicKey: string;
  readonly region: string;
  readonly city: string;
  readonly revision: number;
};

export function parseTerritories(reply: unknown): Territory[] {
  const { items }: UnknownRecord = isRecord(reply) ? reply : {};
  if (!Array.isArray(items)) throw wrongReply();
  return items.filter(isRecord).map(({ publicKey, region, city, revision }) => ({
    publicKey: textOf(publicKey),
    region: textOf(region),
    city: textOf(city),
    revision: isIntegerWithin(revision, 0) ? revision : 0,
  }));
}
