import { isIntegerWithin, isRecord, type UnknownRecord } from '@/basics/record-checks';
import { sharedTime } from '@/basics/shared-time';
import { RIVU_INSTALL_ORIGIN, RIVU_MAP_ORIGIN } from '@/net/deployment';
import { isBareOrigin, isSafeScheme } from '../access/server-access';

export const MAP2GIS_FRAME_PATH = '/api/maps/2gis/frame';
export const MAP_YANDEX_FRAME_PATH = '/api/maps/yandex/frame';
export const MAP_YANDEX_PAGE_PATH = '/api/maps/yandex/place';
export const MAP_YANDEX_ORIGIN = RIVU_MAP_ORIGIN;
export const MAP_YANDEX_APP_ORIGIN = RIVU_INSTALL_ORIGIN;
export const MAP_YANDEX_MODES = ['scheme', 'satellite', 'hybrid'] as const;

/** The page that draws the live map, until `expiresAt`. */
export type Map2GisCapabilities = {
  v: 1;
  provider: '2gis';
  available: true;
  frameUrl: string;
  expiresAt: number;
  traffic: true;
  satellite: false;
};

/** The pages that show one place. */
export type MapYandexCapabilities = {
  v: 1;
  provider: 'yandex';
  available: true;
  scope: 'static-place';
  appOrigin: string;
  frameOrigin: string;
  frameUrl: string;
  pageUrl: string;
  modes: typeof MAP_YANDEX_MODES;
  traffic: true;
};

/** Nothing where the server doesn't offer the map. The page is always one of the server's own. */
export function parseMap2GisCapabilities(
  reply: unknown,
  serverOrigin: string,
  now: number = sharedTime(),
): Map2GisCapabilities | null {
  const offer = parseOffer(reply, '2gis');
  if (!offer) return null;
  const { origin } = parseMapOrigin(serverOrigin);
  const { framePath, traffic, satellite, expiresAt } = offer;
  if (
    framePath !== MAP2GIS_FRAME_PATH ||
    traffic !== true ||
    satellite !== false ||
    !isIntegerWithin(expiresAt, now + 1)
  ) {
    throw invalidCapabilities();
  }
  const frameUrl = origin + MAP2GIS_FRAME_PATH;
  return { v: 1, provider: '2gis', available: true, frameUrl, expiresAt, traffic, satellite };
}

/** Nothing where the server doesn't offer the map. Its pages lie on the product's map host; only a local test server names another. */
export function parseMapYandexCapabilities(reply: unknown, serverOrigin: string): MapYandexCapabilities | null {
  const offer = parseOffer(reply, 'yandex');
  if (!offer) return null;
  const server = parseMapOrigin(serverOrigin);
  const { appOrigin, frameOrigin, scope, frameUrl, pageUrl, traffic, modes } = offer;
  if (typeof appOrigin !== 'string') throw invalidCapabilities();
  requireMapOrigins(frameOrigin, appOrigin);
  if (frameOrigin !== MAP_YANDEX_ORIGIN && !isLoopback(server)) throw invalidOrigin();
  if (
    scope !== 'static-place' ||
    frameUrl !== frameOrigin + MAP_YANDEX_FRAME_PATH ||
    pageUrl !== frameOrigin + MAP_YANDEX_PAGE_PATH ||
    traffic !== true ||
    !Array.isArray(modes) ||
    modes.length !== MAP_YANDEX_MODES.length ||
    !MAP_YANDEX_MODES.every((mode, place) => modes[place] === mode)
  ) {
    throw invalidCapabilities();
  }
  return {
    v: 1,
    provider: 'yandex',
    available: true,
    scope,
    appOrigin,
    frameOrigin,
    frameUrl,
    pageUrl,
    modes: MAP_YANDEX_MODES,
    traffic,
  };
}

/** Fails unless the map's pages and the app's site are the product's own two hosts, or both on this machine. */
function requireMapOrigins(frameOrigin: unknown, appOrigin: string): asserts frameOrigin is string {
  const app = parseMapOrigin(appOrigin);
  const frame = parseMapOrigin(frameOrigin);
  const isProduct =
    frameOrigin === MAP_YANDEX_ORIGIN && appOrigin === MAP_YANDEX_APP_ORIGIN && frame.hostname !== app.hostname;
  const isNormal = frame.origin === frameOrigin && app.origin === appOrigin && frameOrigin !== appOrigin;
  if (!isNormal || !(isProduct || (isLoopback(frame) && isLoopback(app)))) throw invalidOrigin();
}

function parseOffer(reply: unknown, provider: string): UnknownRecord | undefined {
  if (!isRecord(reply) || reply.v !== 1 || reply.provider !== provider || typeof reply.available !== 'boolean') {
    throw invalidCapabilities();
  }
  return reply.available ? reply : undefined;
}

function parseMapOrigin(text: unknown): URL {
  try {
    const address = new URL(text as string);
    if (typeof text === 'string' && isBareOrigin(address) && isSafeScheme(address)) return address;
  } catch {
    // No address at all: refused like a wrong one.
  }
  throw invalidOrigin();
}

/** Plain http is accepted on this machine only. */
function isLoopback({ protocol }: URL): boolean {
  return protocol === 'http:';
}

function invalidCapabilities(): Error {
  return new Error('INVALID_MAP_CAPABILITIES');
}

function invalidOrigin(): Error {
  return new Error('INVALID_MAP_ORIGIN');
}
