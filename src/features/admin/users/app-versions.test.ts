/*
 * Checks that appVersionLines drops unsound sightings one by one and falls back to a single line
 * when none is left.
 */
import { expect, test } from 'vitest';
import { t } from '@/core/i18n/language';
import { appVersionLines } from './app-versions';

test('what a server says of an app is shown only when it is sound', () => {
  const seen = new Date(2025, 0, 2, 12).getTime();
  const sound = { client: 'android', version: 'v12', build: 345, seen };
  // Each entry after null spoils one field. 'constructor' would be found in a plain object used as
  // a table, and the last time is an integer beyond what Date can hold.
  const wrong = [
    null,
    { ...sound, client: 'constructor' },
    { ...sound, version: '12' },
    { ...sound, build: '0' },
    { ...sound, seen: Number.MAX_SAFE_INTEGER },
  ];
  expect(appVersionLines([...wrong, sound])).toEqual([expect.stringMatching(/^Android · V12 \(345\) · 02.01.2025/)]);
  for (const nothing of [wrong, undefined]) {
    expect(appVersionLines(nothing)).toEqual([t('Версия пока неизвестна')]);
  }
});
