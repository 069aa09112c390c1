import { readFlag, readText } from '../ground/fields';
import { Refusal } from '../ground/refusal';
import { type Area, forPeople, OK, type Server } from '../ground/server';
import {
  administratorTables,
  forAdministrators,
  isAdministrator,
  noteAction,
  setAdministrator,
} from '../records/administrators';
import { appVersionsOf, appVersionTables } from '../records/app-versions';
import { type Person, requirePerson } from '../records/people';
import { qualityAccessOf, qualityAccessTables } from '../records/quality-access';
import { supportAccount } from '../records/support-account';
import { territoryOf, territoryTables } from '../records/territories';
import { deletePerson } from './accounts';

const PAGE = 100;

type Row = Person & { readonly lastSeen: number; readonly admin: 0 | 1 };

const ROW = `SELECT people.key, account_id AS accountId, login, last_seen AS lastSeen,
  EXISTS (SELECT 1 FROM administrators WHERE administrators.key = people.key) AS admin`;

/** Who has an account, who looks after the server, and the end of an account. */
export const adminUsers: Area = {
  tables: administratorTables + appVersionTables + qualityAccessTables + territoryTables,
  expiring: ['admin_journal', 'app_versions'],
  open(server) {
    const support = supportAccount(server).key;
    return {
      routes: {
        'GET /api/admin/me': forPeople((_request, caller) => ({ admin: isAdministrator(server, caller) })),

        'GET /api/admin/models': forAdministrators(server, () => {
          const { region } = server.settings;
          return { current: region, panels: [{ region, status: 'configured' }] };
        }),

        'GET /api/admin/users': forAdministrators(server, ({ query }, { key }) => {
          const after = readText(query.get('after') ?? '', 0, 200);
          const { users, next } = findUsers(server, support, after, readText(query.get('query') ?? '', 0, 200));
          return { self: key, supportLogin: '', users: users.map(row => userOf(server, row)), nextUserCursor: next };
        }),

        'POST /api/admin/role': forAdministrators(server, ({ body }, caller) => {
          const person = requirePerson(server, body.publicKey);
          const isWanted = readFlag(body.admin);
          if (isAdministrator(server, person) === isWanted) return OK;
          setAdministrator(server, person.key, isWanted);
          if (!server.sql('SELECT 1 FROM administrators').get()) {
            throw new Refusal(409, 'Хотя бы один администратор должен остаться.');
          }
          noteAction(server, caller, isWanted ? 'grant' : 'revoke', person);
          return OK;
        }),

        'POST /api/admin/users/delete': forAdministrators(server, ({ body }, caller) => {
          const person = requirePerson(server, body.publicKey);
          if (readText(body.login, 0, 200) !== (person.login ?? '')) throw new Refusal(409, 'Это другой аккаунт.');
          if (person.key === support) throw new Refusal(409, 'Это другой аккаунт.');
          if (person.key === caller.key) throw new Refusal(409, 'Свой аккаунт удаляют в настройках приложения.');
          deletePerson(server, person);
          noteAction(server, caller, 'delete-account', person);
          return OK;
        }),
      },
    };
  },
};

/**
 * A page by login. Whoever has none stands on the last page, as far as there is room, and is found by the beginning of
 * their key.
 */
function findUsers(
  { sql }: Server,
  support: string,
  after: string,
  part: string,
): { users: Row[]; next: string | null } {
  const users = sql<Row>(
    `${ROW} FROM logins JOIN people USING (key) WHERE login > ? AND instr(login, ?) > 0 ORDER BY login LIMIT ${PAGE + 1}`,
  ).all(after, part);
  if (users.length > PAGE) {
    users.pop();
    return { users, next: users.at(-1)!.login };
  }
  const others = sql<Row>(
    `${ROW} FROM people LEFT JOIN logins USING (key) WHERE login IS NULL AND people.key <> ? AND substr(people.key, 1, ?) = ?
     ORDER BY last_seen DESC LIMIT ?`,
  ).all(support, part.length, part, PAGE - users.length);
  return { users: [...users, ...others], next: null };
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
