/*
 * Feeds the two 2gis readers page messages as JSON text and compares what they make of them.
 */
import { expect, test } from 'vitest';
import { map2gisAttributionLink, map2gisFrameEvent } from './map-2gis';

// The long row fails on length alone, because 1024 letters plus the JSON around them exceed the
// limit of 1024 characters.
test.each([
  [{ v: 1, type: 'ready' }, 'ready'],
  [{ v: 1, type: 'ready', phase: 'map', provider: '2gis' }, 'map-ready'],
  [{ v: 1, type: 'error' }, 'error'],
  [{ v: 1, type: 'ready', provider: 'yandex' }, null],
  [{ v: 2, type: 'ready' }, null],
  [{ v: 1, type: 'ready', more: 'a'.repeat(1024) }, null],
  ['ready', null],
])('a page says %j', (said, event) => expect(map2gisFrameEvent(JSON.stringify(said))).toBe(event));

// Each refused address breaks one rule: scheme, port, user name or host.
test.each([
  ['https://law.2gis.example/terms', true],
  ['http://law.2gis.example/terms', false],
  ['https://law.2gis.example:444/', false],
  ['https://anna@2gis.example/', false],
  ['https://2gis.example.evil.example/', false],
  ['javascript:alert(1)', false],
])('a page may lead to %s: %s', (url, isAllowed) => {
  expect(map2gisAttributionLink(JSON.stringify({ v: 1, type: 'open-link', url }))).toBe(isAllowed ? url : null);
});
