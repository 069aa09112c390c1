/*
 * Lets administrators set the dedicated flag of several people in one request, each entry guarded
 * by the revision the client last saw. The whole list is parsed before the first write. Then the
 * entries run in order, and each one answers with the revision that the next change has to name.
 */
import { parseQualityAccessChanges } from '@/net/api/records/quality-access';
import { invalid } from '../ground/fields';
import type { Area } from '../ground/server';
import { forAdministrators, noteAction } from '../records/administrators';
import { requirePerson } from '../records/people';
import { qualityAccessOf } from '../records/quality-access';
import { changedMeanwhile } from '../records/server-settings';

/** Who chooses the quality of their calls. */
export const adminQualityAccess: Area = {
  open: server => ({
    routes: {
      // All of them, or none: a refusal takes back what came before it.
      'POST /api/admin/users/quality-access': forAdministrators(server, ({ body }, caller) => ({
        version: 1,
        items: readChanges(body.changes).map(({ publicKey, revision, dedicated }) => {
          const person = requirePerson(server, publicKey);
          // A change that says revision 4 goes through only while the person is at 4, and stores
          // 5. Another one still saying 4 is refused.
          if (qualityAccessOf(server, person).revision !== revision) throw changedMeanwhile();
          server
            .sql('INSERT OR REPLACE INTO quality_access VALUES (?, ?, ?)')
            .run(publicKey, revision + 1, dedicated ? 1 : 0);
          noteAction(server, caller, 'quality-access', person);
          return { publicKey, version: 1, revision: revision + 1, dedicated };
        }),
      })),
    },
  }),
};

function readChanges(value: unknown) {
  try {
    // Whatever the parser throws becomes the refusal for malformed fields.
    return parseQualityAccessChanges(value);
  } catch {
    throw invalid();
  }
}
