/*
 * Tests the check that lets a profile with an untouched placeholder write to ordinary chats. The
 * services read from `world`, so a test can change the status, the server or its answer before the
 * check or in the middle of it. Three mocks count how often access is opened, closed and used for
 * a question; they show where a check stopped and that it gave its access back.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { createOrdinaryChatRecovery } from './ordinary-permit';

const origin = 'https://rivu.test';
// Done while the file loads and not in `beforeEach`: the tables of `test.each` are built from
// `owner` before a test runs.
resetDevice();
await nativeProfile.initialize();
const { publicKey: owner } = await nativeProfile.getIdentity();
const status = {
  owner,
  instance: '9'.repeat(32),
  revision: 0,
  ready: false,
  legacyBlocked: true,
  unusedRecovery: true,
  fences: [],
  authorities: [],
  upgradedPeers: [],
};
const permit = { v: 1, owner, ordinaryAllowed: true };

/** What the check meets: each test changes one thing of it, some of them while the server is asked. */
const world = {
  status: status as object,
  origin,
  answer: permit as unknown,
  during: () => {},
};
const opened = vi.fn();
const closed = vi.fn();
const asked = vi.fn();
const allow = createOrdinaryChatRecovery({
  status: async () => world.status,
  currentOrigin: async () => world.origin,
  async access() {
    opened();
    return {
      origin: world.origin,
      async check() {
        asked();
        // Keeps the question open for a turn of the timers, so that a second check can join it and
        // `during` runs while the caller waits.
        await new Promise(resolve => setTimeout(resolve));
        world.during();
        return world.answer;
      },
      close: closed,
    };
  },
});

beforeEach(() => {
  // Restores `during` as well, which would otherwise go on changing things in the next test.
  Object.assign(world, { status, origin, answer: permit, during: () => {} });
  vi.clearAllMocks();
});

test('an untouched placeholder is released by its server', async () => {
  expect(await allow(owner, status, origin)).toBe(true);
  expect(await allow(owner, { ...status, instance: '', cursors: [] })).toBe(false);
  world.status = { ...status, instance: '' };
  expect(await allow(owner, world.status as typeof status)).toBe(true);
  // Includes the checks that ended in a refusal after access had been opened.
  expect(closed).toHaveBeenCalledTimes(opened.mock.calls.length);
});

test.each([
  { revision: 1 },
  { ready: true },
  { device: {} },
  { cursors: [{}] },
  { fences: [{}] },
  { legacyBlocked: false },
  { owner: 'a'.repeat(64) },
])('no server is asked for a state with %j', async change => {
  expect(await allow(owner, { ...status, ...change })).toBe(false);
  // The given status is judged first, so none of these gets as far as opening access.
  expect(opened).not.toHaveBeenCalled();
});

test.each<[string, Partial<typeof world>]>([
  ['one more word', { answer: { ...permit, more: 1 } }],
  ['another version', { answer: { ...permit, v: 2 } }],
  ['another profile', { answer: { ...permit, owner: 'a'.repeat(64) } }],
  ['a refusal', { answer: { ...permit, ordinaryAllowed: false } }],
  ['a change of the server meanwhile', { during: () => Object.assign(world, { origin: 'https://other.test' }) }],
  [
    'a new instance meanwhile',
    { during: () => Object.assign(world, { status: { ...status, instance: '8'.repeat(32) } }) },
  ],
])('%s is no permit', async (_name, change) => {
  Object.assign(world, change);
  expect(await allow(owner, status)).toBe(false);
  // Access was opened before the answer turned out to be no permit, and is closed all the same.
  expect(closed).toHaveBeenCalledTimes(1);
});

test('a change of the profile and a failed request end the check', async () => {
  // The check holds a lease on the profile, so a change while it waits ends it with an error and
  // not with `false`.
  world.during = () => nativeProfile.changed();
  await expect(allow(owner, status)).rejects.toThrow('Профиль изменился');
  world.during = () => {
    throw new Error('offline');
  };
  await expect(allow(owner, status)).rejects.toThrow('offline');
  expect(closed).toHaveBeenCalledTimes(2);
});

test('checks at the same time share one question, later ones ask again', async () => {
  expect(await Promise.all([allow(owner, status), allow(owner, status)])).toEqual([true, true]);
  // Both ask with the same owner, origin, instance and revision, so the second gets the running
  // request.
  expect(asked).toHaveBeenCalledTimes(1);
  await allow(owner, status);
  // A question is forgotten once it is answered: the pair above makes one, this later check the
  // second.
  expect(asked).toHaveBeenCalledTimes(2);
});
