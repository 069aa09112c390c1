import { randomBytes } from 'node:crypto';
import { Refusal } from '../ground/refusal';
import { type Area, forPeople, OK, Reply } from '../ground/server';
import type { Person } from '../records/people';

const BYTES = 'application/octet-stream';
/** A client sends and fetches its test data in pieces of that size. */
const TEST_BYTES = 2_500_000;

/** How good calls may sound and look, and who may choose that. */
export const callQuality: Area = {
  open({ settings }) {
    const isDedicated = ({ login }: Person) => login !== null && settings.dedicated.includes(login);
    const requireDedicated = (caller: Person) => {
      if (!isDedicated(caller)) throw new Refusal(403, 'Проверка скорости доступна выделенным клиентам.');
    };
    return {
      routes: {
        'GET /api/account/quality-access': forPeople((_request, caller) => ({
          version: 1,
          revision: isDedicated(caller) ? 1 : 0,
          dedicated: isDedicated(caller),
          limits: {
            version: 1,
            revision: 1,
            ordinary: { audioKbps: 48, videoKbps: 900 },
            dedicated: { audioKbps: 64, videoKbps: 2500 },
          },
        })),
        'GET /api/calls/voice-policy': forPeople(() => ({ version: 1, revision: 1, locked: false, bitrate: 48 })),

        'GET /api/account/connection-speed': forPeople((_request, caller) => {
          requireDedicated(caller);
          // What could be compressed would seem faster than it is.
          return new Reply(200, randomBytes(TEST_BYTES), BYTES);
        }),
        'POST /api/account/connection-speed': forPeople(
          (_request, caller) => {
            requireDedicated(caller);
            return OK;
          },
          { binary: new Map([[BYTES, TEST_BYTES]]) },
        ),
      },
    };
  },
};
