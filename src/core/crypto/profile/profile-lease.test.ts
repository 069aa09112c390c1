/*
 * Checks that a lease fails once the session has changed under it, whether it learns of that from
 * the signal or from the identity's keys.
 */
import { beforeEach, expect, test } from 'vitest';
import { resetDevice, somebody } from './device.fixture';
import { nativeProfile } from './native-profile';
import { leaseProfile } from './profile-lease';

const signIn = async () => {
  const { identity, login, url, values } = somebody('anna');
  await nativeProfile.commit(identity, login, url, values);
  return identity;
};

// The store is one object for all tests, so it has to read the emptied device again.
beforeEach(async () => {
  resetDevice();
  await nativeProfile.initialize();
});

test('a lease ends with the session, also when the same profile comes back', async () => {
  const identity = await signIn();
  const profile = leaseProfile('Changed.');
  expect(await profile.identity()).toEqual(identity);
  expect(await profile.wait(Promise.resolve(1))).toBe(1);
  // The timer settles only after `changed` has run, so the lease ends during the wait.
  const waiting = profile.wait(new Promise(resolve => setTimeout(resolve)));
  nativeProfile.changed();
  await expect(waiting).rejects.toThrow('Changed.');
  expect(profile.signal.aborted).toBe(true);
  expect(() => leaseProfile().check()).not.toThrow();
});

test('a profile that another one replaces ends the lease before anybody is told', async () => {
  const profile = leaseProfile('Changed.');
  // The lease remembers these keys; without them it could go by the signal alone.
  await profile.identity();
  await signIn();
  expect(() => profile.check()).toThrow('Changed.');
});
