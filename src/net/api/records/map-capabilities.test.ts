import { expect, test } from 'vitest';
import {
  MAP_YANDEX_APP_ORIGIN,
  MAP_YANDEX_ORIGIN,
  parseMap2GisCapabilities,
  parseMapYandexCapabilities,
} from './map-capabilities';

const server = 'https://rivu.test';
const live = {
  v: 1,
  provider: '2gis',
  available: true,
  framePath: '/api/maps/2gis/frame',
  expiresAt: 11,
  traffic: true,
  satellite: false,
};
const placesAt = (frameOrigin: string, appOrigin: string) => ({
  v: 1,
  provider: 'yandex',
  available: true,
  scope: 'static-place',
  appOrigin,
  frameOrigin,
  frameUrl: `${frameOrigin}/api/maps/yandex/frame`,
  pageUrl: `${frameOrigin}/api/maps/yandex/place`,
  modes: ['scheme', 'satellite', 'hybrid'],
  traffic: true,
});
const places = placesAt(MAP_YANDEX_ORIGIN, MAP_YANDEX_APP_ORIGIN);

test('the live map is a page of the server that offers it', () => {
  expect(parseMap2GisCapabilities({ ...live, frameUrl: 'https://other.test' }, server, 10)).toMatchObject({
    frameUrl: `${server}/api/maps/2gis/frame`,
    expiresAt: 11,
  });
  expect(parseMap2GisCapabilities({ v: 1, provider: '2gis', available: false }, 'nowhere')).toBeNull();
  expect(() => parseMap2GisCapabilities(live, 'http://rivu.test', 10)).toThrow('INVALID_MAP_ORIGIN');
  for (const change of [{ expiresAt: 10 }, { satellite: true }, { framePath: '/' }, { provider: 'yandex' }]) {
    expect(() => parseMap2GisCapabilities({ ...live, ...change }, server, 10)).toThrow('INVALID_MAP_CAPABILITIES');
  }
});

const local = placesAt('http://127.0.0.1:1', 'http://localhost:2');
test.each([
  ['the product’s own', places, server, undefined],
  ['a local test server’s', local, 'http://localhost', undefined],
  ['local ones for a real server', local, server, 'INVALID_MAP_ORIGIN'],
  ['another site’s', placesAt('https://maps.test', MAP_YANDEX_APP_ORIGIN), server, 'INVALID_MAP_ORIGIN'],
  [
    'an origin in capitals',
    placesAt(MAP_YANDEX_ORIGIN.toUpperCase(), MAP_YANDEX_APP_ORIGIN),
    server,
    'INVALID_MAP_ORIGIN',
  ],
  ['modes in another order', { ...places, modes: places.modes.toReversed() }, server, 'INVALID_MAP_CAPABILITIES'],
])('pages of places: %s', (_name, reply, origin, failure) => {
  if (failure) expect(() => parseMapYandexCapabilities(reply, origin)).toThrow(failure);
  else expect(parseMapYandexCapabilities(reply, origin)).toEqual(reply);
});
