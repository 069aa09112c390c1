import type { IncomingHttpHeaders } from 'node:http';
import type { UnknownRecord } from '@/basics/record-checks';
import type { NativeInvitationSettings } from '@/net/api/records/install-invitations';
import { isLoopback } from '../ground/origins';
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
      ...administered(server, nativeInvitations, { shown: withBrowserApp, kept: withoutBrowserApp }),
      'GET /api/media/policy': forPeople(() => readSetting(server, mediaPolicy)),
      'GET /api/stories/policy': forPeople(() => readSetting(server, storyPolicy)),
      'GET /api/calls/routing': forPeople(() => readSetting(server, callRouting)),
      'GET /api/native-invitations': forPeople(({ headers }) =>
        withBrowserApp(readSetting(server, nativeInvitations), headers),
      ),
    },
  }),
};

/** How a setting looks to somebody who asks for it, and what is kept of one that comes back changed. */
type Views<Value> = {
  shown(value: Value, headers: IncomingHttpHeaders): Value;
  kept(body: UnknownRecord, headers: IncomingHttpHeaders): UnknownRecord;
};

function administered<Value extends { readonly revision: number }>(
  server: Server,
  setting: ServerSetting<Value>,
  { shown, kept }: Views<Value> = { shown: value => value, kept: body => body },
): Record<string, Route> {
  const path = `/api/admin/${setting.name}`;
  return {
    [`GET ${path}`]: forAdministrators(server, ({ headers }) => shown(readSetting(server, setting), headers)),
    [`POST ${path}`]: forAdministrators(server, ({ body, headers }, caller) => {
      const changed = changeSetting(server, setting, kept(body, headers));
      noteAction(server, caller, setting.name);
      return shown(changed, headers);
    }),
  };
}

/** Browsers let the app work over HTTPS alone, except on one's own machine. */
function browserApp({ host }: IncomingHttpHeaders): string {
  const page = new URL(`http://${host}/web`);
  return isLoopback(page.hostname) ? page.href : `https://${host}/web`;
}

/** Whoever asks has reached the server at the address that they name. */
function withBrowserApp(settings: NativeInvitationSettings, headers: IncomingHttpHeaders): NativeInvitationSettings {
  return {
    ...settings,
    invitationUrl: settings.invitationUrl || browserApp(headers),
    invitationUrlEn: settings.invitationUrlEn || browserApp(headers),
  };
}

/** The link that an administrator has left as it was isn't kept: it may lead nowhere from where others are. */
function withoutBrowserApp(body: UnknownRecord, headers: IncomingHttpHeaders): UnknownRecord {
  const kept = (link: unknown) => (link === browserApp(headers) ? '' : link);
  return { ...body, invitationUrl: kept(body.invitationUrl), invitationUrlEn: kept(body.invitationUrlEn) };
}
