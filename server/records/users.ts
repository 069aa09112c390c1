import type { Server } from '../ground/server';
import { appVersionsOf } from './app-versions';
import type { Person } from './people';
import { qualityAccessOf } from './quality-access';
import { supportAccount } from './support-account';
import { territoryOf } from './territories';

const PAGE = 100;

type Row = Person & { readonly lastSeen: number; readonly admin: 0 | 1 };

const ROW = `SELECT people.key, account_id AS accountId, login, last_seen AS lastSeen,
  EXISTS (SELECT 1 FROM administrators WHERE administrators.key = people.key) AS admin`;

/**
 * A page by login. Whoever has none stands on the last page, as far as there is room, and is found by the beginning of
 * their key.
 */
export function listUsers(server: Server, after: string, part: string): { users: object[]; next: string | null } {
  const { sql } = server;
  const found = sql<Row>(
    `${ROW} FROM logins JOIN people USING (key) WHERE login > ? AND instr(login, ?) > 0 ORDER BY login LIMIT ${PAGE + 1}`,
  ).all(after, part);
  const users = found.slice(0, PAGE).map(row => userOf(server, row));
  if (found.length > PAGE) return { users, next: found[PAGE - 1]!.login };
  const others = sql<Row>(
    `${ROW} FROM people LEFT JOIN logins USING (key)
     WHERE login IS NULL AND people.key <> ? AND substr(people.key, 1, ?) = ? ORDER BY last_seen DESC LIMIT ?`,
  ).all(supportAccount(server).key, part.length, part, PAGE - users.length);
  return { users: [...users, ...others.map(row => userOf(server, row))], next: null };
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
