import { Refusal } from '../ground/refusal';
import { forPeople, type Request, type Route, type Server } from '../ground/server';
import type { Person } from './people';

export const administratorTables = `
  CREATE TABLE IF NOT EXISTS administrators (key TEXT PRIMARY KEY REFERENCES people ON DELETE CASCADE) STRICT;`;

/** Whether somebody looks after the service. Whoever is named in the server's settings does so in any case. */
export function isAdministrator({ sql, settings }: Server, { key, login }: Person): boolean {
  if (login !== null && settings.administrators.includes(login)) return true;
  return sql('SELECT 1 FROM administrators WHERE key = ?').get(key) !== undefined;
}

/** A route for administrators: asked at every call, so rights that were taken end at once. */
export function forAdministrators(server: Server, answer: (request: Request, caller: Person) => unknown): Route {
  return forPeople((request, caller) => {
    if (!isAdministrator(server, caller)) throw new Refusal(403, 'Доступ запрещён.');
    return answer(request, caller);
  });
}
