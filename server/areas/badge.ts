/*
 * Keeps one number per person and installation and hands it back with a revision. A report
 * replaces the number and raises the revision, and both routes answer through the same read. The
 * rows go when the person does.
 */
import { readId, readInteger } from '../ground/fields';
import { type Area, forPeople } from '../ground/server';

type Badge = {
  readonly revision: number;
  readonly count: number;
};

/** The number on the app's icon, as each installation last reported it. */
export const badge: Area = {
  tables: `
    CREATE TABLE IF NOT EXISTS badges (
      owner TEXT NOT NULL REFERENCES people ON DELETE CASCADE,
      installation TEXT NOT NULL,
      revision INTEGER NOT NULL,
      count INTEGER NOT NULL,
      PRIMARY KEY (owner, installation)
    ) STRICT, WITHOUT ROWID;`,
  open({ sql }) {
    const read = (owner: string, installation: string) => {
      const held = sql<Badge>('SELECT revision, count FROM badges WHERE owner = ? AND installation = ?').get(
        owner,
        installation,
      );
      // Without a row the revision is 0 and the cursor empty. That differs from a reported count
      // of 0, which has the cursor "1" or higher.
      return held ? { ...held, cursor: String(held.revision) } : { revision: 0, count: 0, cursor: '' };
    };
    return {
      routes: {
        'GET /api/notifications/badge': forPeople(({ query }, caller) =>
          read(caller.key, readId(query.get('installation'))),
        ),
        'POST /api/notifications/badge': forPeople(({ body }, caller) => {
          const installation = readId(body.installation);
          // The first report stores revision 1. A second one with count 3 makes it revision 2 and
          // count 3, and the revision rises even if the count is the same.
          sql(
            `INSERT INTO badges VALUES (?, ?, 1, ?)
             ON CONFLICT DO UPDATE SET revision = revision + 1, count = excluded.count`,
          ).run(caller.key, installation, readInteger(body.count, 0));
          return read(caller.key, installation);
        }),
      },
    };
  },
};
