import { buildInfo } from '@/net/api/client/build-info';
import { invalid } from '../ground/fields';
import { type Area, forAnyone, forPeople, type Route } from '../ground/server';
import { legalEdition } from '../records/legal-documents';

/** An answer that is the same for everybody. */
const always = (answer: object): Route => forPeople(() => answer);

/**
 * What a client asks for from its start and this server has nothing to say about yet. An area that is built takes its
 * routes out of here: two areas with the same route don't start.
 */
export const constants: Area = {
  open: server => ({
    routes: {
      'GET /health': forAnyone(() => ({ ok: true, version: 1 })),
      // The app that asks is the newest.
      'GET /api/downloads/native-release-v1.json': forAnyone(() => ({ v: 1, ios: buildInfo, android: buildInfo })),
      'GET /api/server/info': forAnyone(() => ({ version: 1, serverId: server.settings.serverId })),
      'GET /api/legal': forAnyone(({ query }) => {
        const region = query.get('region');
        const language = query.get('language');
        if ((region !== 'ru' && region !== 'eu') || (language !== 'ru' && language !== 'en')) throw invalid();
        return legalEdition(region, language, server.settings.asksConsent);
      }),

      // Messages of groups come with their history; this is the inbox of devices that know none.
      'GET /api/groups/inbox': always({ items: [] }),

      'GET /api/maps/2gis': always({ v: 1, provider: '2gis', available: false }),
      'GET /api/maps/yandex': always({ v: 1, provider: 'yandex', available: false }),
      'POST /api/native/messages/device': always({ enabled: true }),
      'POST /api/native/calls/device': always({ enabled: true }),
    },
  }),
};
