/*
 * Checks the stored settings, photo and cover of the own profile against an in-memory store. Each
 * test starts with an emptied store and a freshly opened profile, under a clock that moves only
 * when a test sets it, so that revisions come out as exact numbers. Most tests save through the
 * public functions and read back what others would be given; the last ones check cover parsing,
 * the choice among groups and the read cache directly.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Identity } from '@/core/crypto/identity';
import { createProfileReadCache } from '@/core/crypto/profile/profile-read-cache';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { openProfile } from '../contacts.fixture';
import { parseContactProfile } from '../published-profile';
import { groupProfileCover, loadProfileCover, parseProfileCoverImage, readCover, writeCover } from './cover';
import { loadOwnProfilePhoto, saveOwnProfilePhoto } from './photo';
import { loadSettings, saveSettings } from './settings';

const now = 1_700_000_000_000;
const year = 365 * 86_400_000;
const SETTINGS = 'roda.preferences.v1';
const photo = 'data:image/png;base64,AAAA';
const image = 'data:image/jpeg;base64,AAAA';
/**
 * Passed as `isValid` where the choice of a cover is never withdrawn.
 */
const still = () => true;

let me: Identity;
beforeEach(async () => {
  // Only `Date` is faked: timers stay real, so awaited work that needs them still goes on.
  vi.useFakeTimers({ now, toFake: ['Date'] });
  keyValueStore.entries.clear();
  me = await openProfile();
});
afterEach(() => {
  vi.useRealTimers();
});

const rename = (displayName: string) => saveSettings({ displayName, mode: 'vps-relay' });

test('a new name raises the revision; earlier names stay known', async () => {
  expect(await loadSettings()).toBeNull();
  await rename(' Ada ');
  // The spaces around the first name are no change of name, so this save leaves the revision at
  // `now`.
  await rename('Ada');
  expect(await loadSettings()).toEqual({
    version: 1,
    displayName: 'Ada',
    mode: 'vps-relay',
    profileRevision: now,
    profilePreviousNames: ['Ada'],
  });
  // The clock stands still, so each rename can only go one above the last: 34 of them end at `now
  // + 34`. The list of earlier names stops at 32 and ends with "Ada 32", the name before the
  // current "Ada 33".
  for (let turn = 0; turn < 34; turn++) await rename(`Ada ${turn}`);
  const settings = await loadSettings();
  expect(settings?.profileRevision).toBe(now + 34);
  expect(settings?.profilePreviousNames).toHaveLength(32);
  expect(settings?.profilePreviousNames?.at(-1)).toBe('Ada 32');
});

test('after a name too long for contacts they take the next one', async () => {
  await rename('Ada');
  // 40 owls are 80 UTF-16 units. Such a name must not make contacts refuse the whole profile, nor
  // push "Ada" out of what they read.
  await rename('🦉'.repeat(40));
  await rename('Eve');
  const { displayName: name, profileRevision: revision, profilePreviousNames: previousNames } = (await loadSettings())!;
  expect(parseContactProfile({ name, revision, previousNames }).previousNames).toEqual(['Ada']);
});

test('settings of an older app are stored anew, damaged ones stay', async () => {
  keyValueStore.entries.set(SETTINGS, '{"version":1,"mode":"p2p-vps","displayName":"Ada","theme":1}');
  expect(await loadSettings()).toEqual({ version: 1, displayName: 'Ada', mode: 'vps-relay' });
  // Loading alone writes the new form back: the old mode is replaced and the unknown `theme` is
  // dropped.
  expect(keyValueStore.entries.get(SETTINGS)).toBe('{"version":1,"displayName":"Ada","mode":"vps-relay"}');
  keyValueStore.entries.set(SETTINGS, '{"version":2}');
  await expect(loadSettings()).rejects.toThrow('Неизвестный формат настроек.');
  // A save fails as well, so a text that can't be understood is not overwritten.
  await expect(rename('Ada')).rejects.toThrow('Неизвестный формат настроек.');
  expect(keyValueStore.entries.get(SETTINGS)).toBe('{"version":2}');
});

test('what a clock that ran ahead has stored holds nothing up', async () => {
  vi.setSystemTime(now + year);
  await rename('Ada');
  await saveOwnProfilePhoto(photo, me.publicKey);
  await writeCover(image, me.publicKey, still);
  vi.setSystemTime(now);
  expect(await loadOwnProfilePhoto(me)).toBeUndefined();
  expect(await loadProfileCover(me)).toBeUndefined();
  // `readCover` opens the record without a time limit, while `loadProfileCover` holds it against
  // today's clock and gives nothing.
  expect((await readCover()).cover?.image).toBe(image);

  await rename('Ada');
  await saveOwnProfilePhoto(photo, me.publicKey);
  await writeCover(image, me.publicKey, still);
  // Counting on from the stored time would give `now + year + 1`, which others refuse as a time
  // from the future; the revision starts again at the clock.
  expect((await loadSettings())?.profileRevision).toBe(now);
  expect(await loadOwnProfilePhoto(me)).toEqual({ photo, revision: now });
  expect(await loadProfileCover(me)).toMatchObject({ image, updatedAt: now });
});

test('every picture is newer than the one before, and belongs to the profile that chose it', async () => {
  await saveOwnProfilePhoto(photo, me.publicKey);
  await saveOwnProfilePhoto('', me.publicKey);
  expect(await loadOwnProfilePhoto(me)).toEqual({ photo: '', revision: now + 1 });
  await expect(saveOwnProfilePhoto('picture', me.publicKey)).rejects.toThrow('Неверные данные контакта.');
  await expect(saveOwnProfilePhoto(photo, 'f'.repeat(64))).rejects.toThrow('Профиль изменился. Откройте его снова.');
  expect(await loadOwnProfilePhoto(me)).toEqual({ photo: '', revision: now + 1 });

  await writeCover(image, me.publicKey, still);
  const first = (await readCover()).cover;
  await writeCover(null, me.publicKey, still);
  const second = (await readCover()).cover;
  // A removal is a cover too, with its own revision and a later time. `sent` starts empty, so no
  // contact counts as having it yet.
  expect(second).toEqual({ revision: expect.any(String), updatedAt: now + 1, image: null, sent: {} });
  expect(second?.revision).not.toBe(first?.revision);
  const refusal = 'Профиль изменился. Откройте настройки снова.';
  await expect(writeCover(image, 'f'.repeat(64), still)).rejects.toThrow(refusal);
  await expect(writeCover(image, me.publicKey, () => false)).rejects.toThrow(refusal);
  // The picture is a PNG, and a cover must be a JPEG data URL.
  await expect(writeCover(photo, me.publicKey, still)).rejects.toThrow('Неверная обложка профиля.');
  // The three refusals are thrown before a new text is handed to the store, so the removal from
  // before still stands.
  expect((await readCover()).cover).toEqual(second);
});

// `null` means a removed cover, but a missing image is an error. The length limit counts the whole
// data URL, prefix included.
test.each([
  [{}, true],
  [{ image: null }, true],
  [{ image: undefined }, false],
  [{ image: image.padEnd(400_000, 'A') }, true],
  [{ image: image.padEnd(400_001, 'A') }, false],
  [{ image: `${image}===` }, false],
  [{ updatedAt: now + 300_001 }, false],
])('a cover with %o is accepted: %s', (change, isValid) => {
  const cover = { revision: 'a'.repeat(32), updatedAt: now, image, ...change };
  // `sent` is for the owner alone, and parsing must leave it out.
  if (isValid) expect(parseProfileCoverImage({ ...cover, sent: {} })).toEqual(cover);
  else expect(() => parseProfileCoverImage(cover)).toThrow('Неверная обложка профиля.');
});

test('the newest cover of a person is found in the groups that the user is in', () => {
  const peer = 'a'.repeat(64);
  const group = (id: string, state: 'active' | 'left', updatedAt: number, revision: string) => {
    const member = { publicKey: peer, name: '', role: 'member', epoch: id, colorIndex: 0, joinedAt: 0 } as const;
    return { id, state, members: [{ ...member, cover: { revision, updatedAt } }] };
  };
  // Groups 1 and 2 tie at time 5, so the higher revision "b" decides. Group 3 has the latest time,
  // 9, but doesn't count because the user has left it.
  const groups = [group('1', 'active', 5, 'a'), group('2', 'active', 5, 'b'), group('3', 'left', 9, 'c')];
  expect(groupProfileCover(groups, peer)).toEqual({ groupId: '2', cover: { revision: 'b', updatedAt: 5 } });
  expect(groupProfileCover(groups, 'b'.repeat(64))).toBeUndefined();
});

test('a sealed record is opened once for each text and set of keys', () => {
  const read = createProfileReadCache<{ count: number }>(value => ({ ...value }));
  const identity = { ...me };
  let count = 0;
  const open = (raw: string) => read(identity, raw, () => ({ count: ++count }));
  // The caller gets a copy: setting 9 on it must not reach the cached value, which is still 1 on
  // the next read.
  open('a').count = 9;
  expect(open('a').count).toBe(1);
  expect(open('b').count).toBe(2);
  // The same identity object with another key counts as another set of keys, so "b" is opened
  // again and the count goes to 3.
  identity.historyKey = 'f'.repeat(64);
  expect(open('b').count).toBe(3);
});
