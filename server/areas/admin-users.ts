/*
 * Lists users for administrators, grants and revokes their role and deletes accounts. The changing
 * routes find the person first, then check, write and note the action under the caller's name. The
 * tables for quality access and territories are created here too, as the areas that write to them
 * declare none.
 */
import { readFlag, readText } from '../ground/fields';
import { Refusal } from '../ground/refusal';
import { type Area, forPeople, OK } from '../ground/server';
import {
  administratorTables,
  forAdministrators,
  isAdministrator,
  noteAction,
  setAdministrator,
} from '../records/administrators';
import { appVersionTables } from '../records/app-versions';
import { requirePerson } from '../records/people';
import { qualityAccessTables } from '../records/quality-access';
import { supportAccount } from '../records/support-account';
import { territoryTables } from '../records/territories';
import { listUsers } from '../records/users';
import { deletePerson } from './accounts';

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
          // A missing parameter gives null, which becomes an empty string before it is read as
          // text.
          const after = readText(query.get('after') ?? '', 0, 200);
          const { users, next } = listUsers(server, after, readText(query.get('query') ?? '', 0, 200));
          return { self: key, supportLogin: '', users, nextUserCursor: next };
        }),

        'POST /api/admin/role': forAdministrators(server, ({ body }, caller) => {
          const person = requirePerson(server, body.publicKey);
          const isWanted = readFlag(body.admin);
          // Asking for the role that already holds succeeds without a write or a note, so a
          // request can be repeated.
          if (isAdministrator(server, person) === isWanted) return OK;
          setAdministrator(server, person.key, isWanted);
          // Looks at the table after the change and relies on a refusal taking that change back.
          // When the last administrator is revoked, the query finds no row and the throw restores
          // them.
          if (!server.sql('SELECT 1 FROM administrators').get()) {
            throw new Refusal(409, 'Хотя бы один администратор должен остаться.');
          }
          noteAction(server, caller, isWanted ? 'grant' : 'revoke', person);
          return OK;
        }),

        'POST /api/admin/users/delete': forAdministrators(server, ({ body }, caller) => {
          const person = requirePerson(server, body.publicKey);
          // The login has to match the key, so a stale list can't delete somebody else. A person
          // without a login is matched by empty text only.
          if (readText(body.login, 0, 200) !== (person.login ?? '')) throw new Refusal(409, 'Это другой аккаунт.');
          // The support account gets the same answer as a wrong login.
          if (person.key === support) throw new Refusal(409, 'Это другой аккаунт.');
          if (person.key === caller.key) throw new Refusal(409, 'Свой аккаунт удаляют в настройках приложения.');
          deletePerson(server, person);
          // The person was read before the deletion, so the note can still name them.
          noteAction(server, caller, 'delete-account', person);
          return OK;
        }),
      },
    };
  },
};
