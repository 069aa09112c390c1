import { randomBytes } from 'node:crypto';
import { Refusal } from '../ground/refusal';
import { type Area, forPeople, OK, Reply } from '../ground/server';
import type { Person } from '../records/people';
import { qualityLimits } from '../records/policies';
import { qualityAccessOf } from '../records/quality-access';
import { readSetting } from '../records/server-settings';

const BYTES = 'application/octet-stream';
/** A client sends and fetches its test data in pieces of that size. */
const TEST_BYTES = 2_500_000;

/** How good calls may sound and look, and who may choose that. */
export const callQuality: Area = {
  open(server) {
    const requireDedicated = (caller: Person) => {
      if (!qualityAccessOf(server, caller).dedicated)
        throw new Refusal(403, 'Проверка скорости доступна выделенным клиентам.');
    };
    return {
      routes: {
        'GET /api/account/quality-access': forPeople((_request, caller) => ({
          ...qualityAccessOf(server, caller),
          limits: readSetting(server, qualityLimits),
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
