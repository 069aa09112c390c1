import type { IncomingHttpHeaders } from 'node:http';
import type { NativeInvitationSettings } from '@/net/api/records/install-invitations';
import { type Area, forPeople, type Route, type Server } from '../ground/server';
import { forAdministrators, noteAction } from '../records/administrators';
import { callRouting, mediaPolicy, nativeInvitations, qualityLimits, storyPolicy } from '../records/policies';
import { changeSetting, readSetting, type ServerSetting, settingTables } from '../records/server-settings';

/** What administrators decide for all. */
export const policies: Area = {
  tables: settingTables,
  open: server => ({
    routes: {
      ...administered(server, mediaPolicy),
      ...administered(server, storyPolicy),
      ...administered(server, callRouting),
      ...administered(server, qualityLimits),
      ...administered(server, nativeInvitations, withBrowserApp),
      'GET /api/media/policy': forPeople(() => readSetting(server, mediaPolicy)),
      'GET /api/stories/policy': forPeople(() => readSetting(server, storyPolicy)),
      'GET /api/calls/routing': forPeople(() => readSetting(server, callRouting)),
      'GET /api/native-invitations': forPeople(({ headers }) =>
        withBrowserApp(readSetting(server, nativeInvitations), headers),
      ),
    },
  }),
};

function administered<Value extends { readonly revision: number }>(
  server: Server,
  setting: ServerSetting<Value>,
  shown: (value: Value, headers: IncomingHttpHeaders) => Value = value => value,
): Record<string, Route> {
  const path = `/api/admin/${setting.name}`;
  return {
    [`GET ${path}`]: forAdministrators(server, ({ headers }) => shown(readSetting(server, setting), headers)),
    [`POST ${path}`]: forAdministrators(server, ({ body, headers }, caller) => {
      const changed = changeSetting(server, setting, body);
      noteAction(server, caller, setting.name);
      return shown(changed, headers);
    }),
  };
}

/** Whoever asks has reached the server at the address that they name. */
function withBrowserApp(settings: NativeInvitationSettings, { host }: IncomingHttpHeaders): NativeInvitationSettings {
  const browserApp = `http://${host}/web`;
  return {
    ...settings,
    invitationUrl: settings.invitationUrl || browserApp,
    invitationUrlEn: settings.invitationUrlEn || browserApp,
  };
}
