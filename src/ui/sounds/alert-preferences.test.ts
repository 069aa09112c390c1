/*
 * Checks how stored sound choices are read, repaired, changed and applied. The tests put raw text
 * straight into the in-memory store, then load or save through the module and compare the result
 * with a full set of defaults.
 */
import { beforeEach, expect, test, vi } from 'vitest';

const KEY = 'roda.alert-preferences.v1';
/**
 * Written out here instead of imported, so a changed default shows up as a failing test.
 */
const defaults = {
  defaultsVersion: 3,
  sound: true,
  vibration: true,
  incomingCalls: true,
  incomingMessages: true,
  outgoingMessages: true,
  system: false,
  ringtone: 'neutral-call',
  message: 'drop',
};

let preferences: typeof import('./alert-preferences');
let store: typeof import('@/platform/key-value-store.memory')['keyValueStore'];

beforeEach(async () => {
  // The preferences module keeps its record and its loaded flag in module variables, so each test
  // needs a fresh copy. The reset comes before both imports, so that the module and the test share
  // one new store.
  vi.resetModules();
  preferences = await import('./alert-preferences');
  store = (await import('@/platform/key-value-store.memory')).keyValueStore;
});

// The last column lists only what differs from the defaults. "standard" without a version counts
// as version 0 and becomes "drop", while with version 2 it stays. `sound: 0` leaves the sound on,
// because only a real false switches it off.
test.each([
  ['nothing', undefined, {}],
  ['one message switch off', { outgoingMessages: false }, { incomingMessages: false, outgoingMessages: false }],
  ['the former default tone', { message: 'standard' }, {}],
  ['the same tone, chosen', { defaultsVersion: 2, message: 'standard' }, { message: 'standard' }],
  ['a ringtone of the phone', { ringtone: 'R34', system: true }, { ringtone: 'R34', system: true }],
  ['names that only objects know', { ringtone: 'toString', message: 'constructor', sound: 0, extra: 1 }, {}],
])('a stored record with %s', async (_, stored, change) => {
  if (stored) store.entries.set(KEY, JSON.stringify(stored));
  expect(await preferences.loadAlertPreferences()).toEqual({ ...defaults, ...change });
  expect(preferences.alertsLoaded()).toBe(true);
});

test.each(['null', '[]', '"loud"', '{"sound":'])('%s in storage fails one load, and is gone after it', async text => {
  store.entries.set(KEY, text);
  await expect(preferences.loadAlertPreferences()).rejects.toThrow('invalid-alert-preferences');
  expect(preferences.alertsLoaded()).toBe(false);
  // The failed load has removed the text, so the load inside this save finds nothing and the
  // change lands on the defaults.
  await preferences.saveAlertPreferences({ sound: false });
  expect(JSON.parse(store.entries.get(KEY)!)).toEqual({ ...defaults, sound: false });
});

test('a failed read removes nothing', async () => {
  store.entries.set(KEY, '{"sound":false}');
  // The read fails before there is any text to judge, so the record stays and the next load reads
  // it.
  const read = vi.spyOn(store, 'getItem').mockRejectedValueOnce(new Error('busy'));
  await expect(preferences.loadAlertPreferences()).rejects.toThrow('busy');
  read.mockRestore();
  expect((await preferences.loadAlertPreferences()).sound).toBe(false);
});

test('quick changes all land, and one that fails changes nothing', async () => {
  const seen = vi.fn();
  preferences.watchAlertPreferences(() => seen(preferences.alertPreferences()));
  store.beforeWrite = (_, value) => {
    if (value?.includes('"vibration":false')) throw new Error('full');
  };
  // The saves run one after another, each on the last record that was stored. The first turns both
  // message switches off, the second fails, the third adds `system`, and the fourth turns both
  // message switches on again.
  const saves = [{ incomingMessages: false }, { vibration: false }, { system: true }, { outgoingMessages: true }];
  const results = await Promise.allSettled(saves.map(preferences.saveAlertPreferences));
  expect(results.map(({ status }) => status)).toEqual(['fulfilled', 'rejected', 'fulfilled', 'fulfilled']);
  expect(preferences.alertPreferences()).toEqual({ ...defaults, system: true });
  expect(JSON.parse(store.entries.get(KEY)!)).toEqual(preferences.alertPreferences());
  // One call comes from the load within the first save, three from the saves that worked.
  expect(seen).toHaveBeenCalledTimes(4);
});

test('a contact decides over calls and messages, never over the master switch', () => {
  const { normalizeAlertPreferences, soundAllowed } = preferences;
  // Switching incomingMessages off takes outgoingMessages along, and a contact's own switch has no
  // say over the latter.
  const off = normalizeAlertPreferences({ incomingCalls: false, incomingMessages: false });
  expect(soundAllowed(off, 'incomingCalls', true)).toBe(true);
  expect(soundAllowed(off, 'outgoingMessages', true)).toBe(false);
  expect(soundAllowed(normalizeAlertPreferences(), 'incomingMessages', false)).toBe(false);
  expect(soundAllowed(normalizeAlertPreferences({ sound: false }), 'incomingCalls', true)).toBe(false);
});
