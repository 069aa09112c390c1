/*
 * Stores a region and a city per person, for administrators only. A write has to name the current
 * revision and raises it by one, so two administrators who edit at once can't silently overwrite
 * each other. Reads of one person and the answer to a write both go through territoryOf.
 */
import { readInteger, readKey, readText } from '../ground/fields';
import type { Area } from '../ground/server';
import { forAdministrators, noteAction } from '../records/administrators';
import { requirePerson } from '../records/people';
import { changedMeanwhile } from '../records/server-settings';
import { TERRITORIES, type Territory, territoryOf } from '../records/territories';

/** Where people are at home. */
export const adminTerritories: Area = {
  open(server) {
    const { sql } = server;
    return {
      routes: {
        'GET /api/admin/territories': forAdministrators(server, ({ query }) => {
          if (!query.has('publicKey')) return { items: sql<Territory>(TERRITORIES).all() };
          const held = territoryOf(server, readKey(query.get('publicKey')));
          // The first write stores revision 1, so 0 means that nothing was set yet and the list
          // stays empty.
          return { items: held.revision > 0 ? [held] : [] };
        }),

        'POST /api/admin/territories': forAdministrators(server, ({ body }, caller) => {
          const person = requirePerson(server, body.publicKey);
          const { revision } = territoryOf(server, person.key);
          if (readInteger(body.revision, 0) !== revision) throw changedMeanwhile();
          // Empty text is accepted, so a territory can be blanked: the row stays and its revision
          // still goes up.
          const region = readText(body.region, 0, 100).trim();
          const city = readText(body.city, 0, 100).trim();
          sql('INSERT OR REPLACE INTO territories VALUES (?, ?, ?, ?)').run(person.key, region, city, revision + 1);
          noteAction(server, caller, 'territory', person);
          return territoryOf(server, person.key);
        }),
      },
    };
  },
};
