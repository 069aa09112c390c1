/*
 * Checks how names are cleaned and counted when settings are created, and which stored records can
 * be read back. `parseSettings` passes the stored name and mode through `createSettings`, so the
 * first two tests cover rules that reading relies on too.
 */
import { expect, test } from 'vitest';
import { createSettings, parseSettings } from './account-settings';

test('a name is counted as people count it', () => {
  // Each emoji takes two UTF-16 units, so the name has a `length` of 80 but 40 code points, just
  // at the limit.
  const displayName = '😀'.repeat(40);
  expect(createSettings(` ${displayName} `, 'p2p-vps')).toEqual({ version: 1, displayName, mode: 'vps-relay' });
  expect(() => createSettings(`${displayName}a`, 'vps-relay')).toThrow('Введите имя');
  expect(() => createSettings('A\tda', 'vps-relay')).toThrow('Введите имя');
  expect(() => createSettings('Ada', 'relay')).toThrow('Выберите способ связи.');
});

test('what nobody sees in a name is left out', () => {
  expect(createSettings('\u202eAda\u200b', 'vps-relay').displayName).toBe('Ada');
  expect(createSettings('👩\u200d🚀', 'vps-relay').displayName).toBe('👩\u200d🚀');
  expect(() => createSettings('\u3164\u200b', 'vps-relay')).toThrow('Введите имя');
});

test.each([
  [{}, true],
  [{ version: 2 }, false],
  [{ profileRevision: 5 }, false],
  [{ profileRevision: 5, profilePreviousNames: [] }, true],
  [{ profileRevision: 5, profilePreviousNames: [' '] }, false],
  [{ profileRevision: 5, profilePreviousNames: ['a'.repeat(81)] }, false],
  [{ profileRevision: 5, profilePreviousNames: Array(33).fill('Ada') }, false],
])('stored settings with %j are readable: %s', (change, isValid) => {
  // A revision needs its list of names, though that may be empty.
  const stored = { version: 1, displayName: 'Ada', mode: 'vps-relay', ...change };
  if (isValid) expect(parseSettings(JSON.stringify(stored))).toEqual(stored);
  else expect(() => parseSettings(JSON.stringify(stored))).toThrow('Неизвестный формат настроек.');
});
