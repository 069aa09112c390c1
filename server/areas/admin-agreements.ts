/*
 * Looks up the consents kept under a key or login, and tells separately whether an account still
 * has that name.
 */
import { readText } from '../ground/fields';
import type { Area } from '../ground/server';
import { forAdministrators } from '../records/administrators';
import { findConsents } from '../records/consents';

/** What people agreed to when they registered. */
export const adminAgreements: Area = {
  open: server => ({
    routes: {
      'GET /api/admin/agreements': forAdministrators(server, ({ query }) => {
        const name = readText(query.get('query'), 1, 200).trim().toLowerCase();
        // The left join keeps people without a login, so a key finds them too.
        const account = server
          .sql('SELECT 1 FROM people LEFT JOIN logins USING (key) WHERE people.key = ? OR login = ?')
          .get(name, name);
        return { accountExists: account !== undefined, items: findConsents(server, name) };
      }),
    },
  }),
};
