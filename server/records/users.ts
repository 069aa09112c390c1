import type { Server } from '../ground/server';
import { appVersionsOf } from './app-versions';
import { HAS_ACCOUNT, type Person } from './people';
import { qualityAccessOf } from './quality-access';
import { supportAccount } from './support-account';
import { territoryOf } from './territories';

const PAGE = 100;

type Row = Person & { readonly lastSeen: number; readonly admin: 0 | 1 };

const ROW = `SELECT people.key, account_id AS accountId, last_seen AS lastSeen,
  EXISTS (SELECT 1 FROM administrators WHERE administrators.key = people.key) AS admin`;

/** Everybody but the support. */
export function countUsers(server: Server, support = supportAccount(server).key): number {
  return server
    .sql<{ count: number }>(`SELECT COUNT(*) AS count FROM people WHERE key <> ? AND ${HAS_ACCOUNT}`)
    .get(support)!.count;
}

/**
 * A page by login. Whoever has none stands on the last page, as far as there is room, and is found by the beginning of
 * their key.
 */
export function listUsers(server: Server, after: string, part: string): { users: object[]; next: string | null } {
  const { sql } = server;
  const found = sql<Row>(
    `${ROW}, login FROM logins JOIN people USING (key) WHERE login > ? AND instr(login, ?) > 0 ORDER BY login LIMIT ${PAGE + 1}`,
  ).all(after, part);
  const users = found.slice(0, PAGE).map(row => userOf(server, row));
  if (found.length > PAGE) return { users, next: found[PAGE - 1]!.login };
  const support = supportAccount(server).key;
  const { logins } = sql<{ logins: number }>('SELECT COUNT(*) AS logins FROM logins').get()!;
  // Mostly there are none, and to look for them takes long.
  if (countUsers(server, support) === logins || !/^[0-9a-f]*$/.test(part)) return { users, next: null };
  const others = sql<Omit<Row, 'login'>>(
    `${ROW} FROM people WHERE NOT EXISTS (SELECT 1 FROM logins WHERE logins.key = people.key)
       AND people.key <> ? AND substr(people.key, 1, ?) = ? AND ${HAS_ACCOUNT} ORDER BY last_seen DESC LIMIT ?`,
  ).all(support, part.length, part, PAGE - users.length);
  return { users: [...users, ...others.map(row => userOf(server, { ...row, login: null }))], next: null };
}

/** A page of everybody, with a login or without, in the order of their keys. */
export function exportUsers(server: Server, after: string): { users: object[]; next: string | null } {
  const found = server
    .sql<Row>(
      `${ROW}, login FROM people LEFT JOIN logins USING (key)
       WHERE people.key > ? AND people.key <> ? AND ${HAS_ACCOUNT} ORDER BY people.key LIMIT ${PAGE + 1}`,
    )
    .all(after, supportAccount(server).key);
  const users = found.slice(0, PAGE);
  return { users: users.map(row => userOf(server, row)), next: found.length > PAGE ? users.at(-1)!.key : null };
}

function userOf(server: Server, { key, accountId, login, lastSeen, admin }: Row): object {
  const { dedicated, revision } = qualityAccessOf(server, { key, login });
  const { region, city } = territoryOf(server, key);
  const appVersions = appVersionsOf(server, key);
  return {
    publicKey: key,
    accountId,
    login: login ?? '',
    admin: admin === 1,
    region,
    city,
    dedicatedClient: dedicated,
    qualityRevision: revision,
    appVersions,
    // What people do abroad is nobody's business.
    ...(server.settings.region === 'ru' && { lastSeen, ...(appVersions[0] && { client: appVersions[0].client }) }),
  };
}
