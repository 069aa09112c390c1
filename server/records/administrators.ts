import { Refusal } from '../ground/refusal';
import { forPeople, type Request, type Route, requireCaller, type Server } from '../ground/server';
import type { Person } from './people';

/*
 * Who is named in the settings becomes an administrator once: rights that were taken away later stay away, and whoever
 * takes a login that has become free gets none with it. The journal keeps its names when accounts are deleted.
 */
export const administratorTables = `
  CREATE TABLE IF NOT EXISTS administrators (key TEXT PRIMARY KEY REFERENCES people ON DELETE CASCADE) STRICT;
  CREATE TABLE IF NOT EXISTS appointments (name TEXT PRIMARY KEY) STRICT;
  CREATE TABLE IF NOT EXISTS admin_journal (
    seq INTEGER PRIMARY KEY AUTOINCREMENT,
    time INTEGER NOT NULL,
    action TEXT NOT NULL,
    actor TEXT NOT NULL,
    target TEXT NOT NULL,
    expires INTEGER NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS admin_journal_by_expiry ON admin_journal (expires);`;

/** For how long the server remembers what administrators did, and how it was. */
export const JOURNAL_MS = 30 * 86_400_000;

export type AdminAction =
  | 'bootstrap'
  | 'grant'
  | 'revoke'
  | 'delete-account'
  | 'delete-own-account'
  | 'territory'
  | 'quality-access'
  | 'quality-limits'
  | 'media-policy'
  | 'story-policy'
  | 'call-routing'
  | 'native-invitations'
  | 'email-sender'
  | 'complaint-review'
  | 'envelope-ideas-save'
  | 'envelope-ideas-publish';

/** A route for administrators alone. Their rights are looked up at each request. */
export function forAdministrators(
  server: Server,
  answer: (request: Request, caller: Person) => unknown,
  { before, ...options }: Pick<Route, 'longestJson' | 'before'> = {},
): Route {
  const requireRights = (caller: Person) => {
    if (!isAdministrator(server, caller)) throw new Refusal(403, 'Доступ запрещён.');
  };
  const route = forPeople((request, caller) => {
    requireRights(caller);
    return answer(request, caller);
  }, options);
  if (!before) return route;
  return {
    ...route,
    async before(request, caller) {
      requireRights(requireCaller(caller));
      await before(request, caller);
    },
  };
}

export function isAdministrator(server: Server, caller: Person): boolean {
  const { sql, settings } = server;
  if (sql('SELECT 1 FROM administrators WHERE key = ?').get(caller.key)) return true;
  const name = settings.administrators.find(name => name === caller.key || name === caller.login);
  if (name === undefined || sql('INSERT OR IGNORE INTO appointments VALUES (?)').run(name).changes === 0) return false;
  setAdministrator(server, caller.key, true);
  noteAction(server, caller, 'bootstrap', caller);
  return true;
}

/** Whether whoever takes this login becomes an administrator. */
export function awaitsAdministrator({ sql, settings }: Server, login: string): boolean {
  return settings.administrators.includes(login) && !sql('SELECT 1 FROM appointments WHERE name = ?').get(login);
}

export function setAdministrator({ sql }: Server, key: string, isAdministrator: boolean): void {
  const change = isAdministrator
    ? 'INSERT OR IGNORE INTO administrators VALUES (?)'
    : 'DELETE FROM administrators WHERE key = ?';
  sql(change).run(key);
}

/** Writes down who changed what, or whom. */
export function noteAction(server: Server, actor: Person, action: AdminAction, target?: Person): void {
  const time = server.now();
  server
    .sql('INSERT INTO admin_journal (time, action, actor, target, expires) VALUES (?, ?, ?, ?, ?)')
    .run(time, action, nameOf(server, actor), target ? nameOf(server, target) : '', time + JOURNAL_MS);
}

/** The server abroad keeps no names of people beyond their accounts. */
function nameOf({ settings }: Server, { accountId, login }: Person): string {
  return settings.region === 'eea' ? accountId : (login ?? accountId);
}
