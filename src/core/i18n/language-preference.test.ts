/*
 * Runs the language preference against a store in memory and a device set to German. The cases
 * follow one load or several saves and then compare the language in force, which is state shared
 * by the whole module. They cover the order of load and save, and what remains when the store
 * refuses.
 */
import { beforeEach, expect, test } from 'vitest';
import { createMemoryStore } from '@/platform/key-value-store.memory';
import { setDeviceLocale } from '@/platform/locale.memory';
import { applyLanguage, LANGUAGE_KEY, language } from './language';
import { createLanguagePreference } from './language-preference';

// Russian is neither the device's language nor a stored one here, so a load that applied nothing
// would show.
beforeEach(() => {
  setDeviceLocale('de-AT');
  applyLanguage('ru');
});

// Codes are compared exactly: `FR` is no choice, and the device's `de-AT` decides.
test.each([
  [null, 'de'],
  ['fr', 'fr'],
  ['FR', 'de'],
])('with %j stored, a German device starts in %s', async (stored, expected) => {
  const store = createMemoryStore(new Map(stored ? [[LANGUAGE_KEY, stored]] : []));
  const loading = createLanguagePreference(store).loadLanguagePreference();
  // Loading applies the device's language before its first wait, so nothing has to be awaited
  // here.
  expect(language()).toBe('de');
  await loading;
  expect(language()).toBe(expected);
});

test('a choice made while the stored one is still being read wins', async () => {
  const store = createMemoryStore(new Map([[LANGUAGE_KEY, 'fr']]));
  const { loadLanguagePreference, saveLanguagePreference } = createLanguagePreference(store);
  const loading = loadLanguagePreference();
  // Both saves raise the counter from 0 to 2 before the load compares it, so the load drops `fr`.
  await Promise.all([saveLanguagePreference('en'), saveLanguagePreference('it'), loading]);
  expect([language(), store.entries.get(LANGUAGE_KEY)]).toEqual(['it', 'it']);
});

test('a refused write changes nothing, and choosing again works', async () => {
  const store = createMemoryStore();
  const { loadLanguagePreference, saveLanguagePreference } = createLanguagePreference(store);
  await loadLanguagePreference();
  store.beforeWrite = () => {
    throw new Error('full');
  };
  const refused = saveLanguagePreference('en');
  await expect(refused).rejects.toThrow('full');
  // The write comes before `applyLanguage`, so its failure leaves German in force.
  expect(language()).toBe('de');
  store.beforeWrite = undefined;
  await saveLanguagePreference('it');
  expect(language()).toBe('it');
});

test('a store that fails leaves the language of the device', async () => {
  const store = { ...createMemoryStore(), getItem: () => Promise.reject(new Error('locked')) };
  await createLanguagePreference(store).loadLanguagePreference();
  expect(language()).toBe('de');
});
