import { beforeEach, expect, test } from 'vitest';
import { nativeSessionKeys, SETTINGS_KEY } from '@/core/crypto/profile/stored-keys';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { secrets } from '@/platform/secrets.memory';
import { isSomebodyNew, lookForProfileAhead } from './somebody-new';

beforeEach(() => {
  keyValueStore.entries.clear();
  secrets.entries.clear();
});

test('a fresh device belongs to somebody new', async () => {
  expect(await isSomebodyNew()).toBe(true);
});

const { session, pending, legacy, journal } = nativeSessionKeys;

test.each([session, pending, legacy])('whoever has left %s goes through the whole app', async key => {
  await secrets.set(key, '{}', 'when-unlocked');
  expect(await isSomebodyNew()).toBe(false);
});

test.each([journal, SETTINGS_KEY])('whoever has left %s goes through the whole app', async key => {
  await keyValueStore.setItem(key, '{}');
  expect(await isSomebodyNew()).toBe(false);
});

test('what was read ahead answers once', async () => {
  lookForProfileAhead();
  await secrets.set(session, '{}', 'when-unlocked');
  expect([await isSomebodyNew(), await isSomebodyNew()]).toEqual([true, false]);
});
