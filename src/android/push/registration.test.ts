import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { resetDevice, sealed } from '@/core/crypto/profile/device.fixture';
import { getIdentity, nativeProfile } from '@/core/crypto/profile/native-profile';
import { provideNativeModule } from '@/native/find-module.memory';
import { keyValueStore } from '@/platform/key-value-store.memory';
import type { NativeBackgroundAccess } from '../reception/background-access';
import type { PushRegistration } from '../reception/background-sync';
import { createPushRegistration } from './registration';

const URL = 'https://rivu.test';
const HOUR = 3_600_000;

/** What reached the server and the phone's service, in order. */
let log: string[];
let status: number;
let credentials: { installation: string; token: string } | null;
let policy: { language: string };
let access: NativeBackgroundAccess;
let push: PushRegistration;
/** Happens while the server is being told. */
let meanwhile: () => void;

const note = (name: string) => async (on?: boolean) => void log.push(on === undefined ? name : `${name} ${on}`);
const taken = () => log.splice(0);
const REGISTERED = ['calls token', 'messages token de', 'setPushAutoInit true', 'setPushOnly true'];

async function useToken(token: string): Promise<NativeBackgroundAccess> {
  const identity = await getIdentity();
  await keyValueStore.setItem(`roda.server-access.v1:${identity.publicKey}`, sealed({ url: URL }, identity));
  await keyValueStore.setItem(`roda.auth.v1:${identity.publicKey}:${URL}`, sealed(token, identity));
  return { url: URL, token, owner: identity.publicKey };
}

beforeEach(async () => {
  vi.useFakeTimers();
  resetDevice();
  await nativeProfile.initialize();
  log = [];
  status = 200;
  meanwhile = () => {};
  policy = { language: 'de' };
  credentials = { installation: 'a'.repeat(32), token: 't:_-'.repeat(10) };
  provideNativeModule('RuzeZivuvorIzovera', {
    pushRegistration: async () => credentials,
    setPushAutoInit: note('setPushAutoInit'),
    setPushOnly: note('setPushOnly'),
  });
  vi.stubGlobal('fetch', async (url: string, { body }: { body: string }) => {
    const { token, policy } = JSON.parse(body);
    const area = /native\/(\w+)\/device$/.exec(url)![1];
    log.push([area, token ? 'token' : 'none', ...(policy ? [policy.language] : [])].join(' '));
    meanwhile();
    return Response.json({ enabled: true }, { status });
  });
  access = await useToken('e'.repeat(64));
  push = createPushRegistration(async () => policy as never);
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('the server is told once, and again when something has changed or a day is nearly over', async () => {
  await push.sync(access, true);
  expect(taken()).toEqual(REGISTERED);
  await push.sync(access, true, true);
  expect([taken(), push.isReady()]).toEqual([[], true]);
  await vi.advanceTimersByTimeAsync(20 * HOUR);
  await push.sync(access, true, true);
  expect(taken()).toEqual(REGISTERED);
  policy = { language: 'fr' };
  await push.sync(access, true, true);
  expect(taken()).toContain('messages token fr');
  await push.sync(access, false);
  expect(taken().slice(0, 2)).toEqual(['calls token', 'messages none']);
});

test('a new device token takes the old registration back first', async () => {
  await push.sync(access, true);
  taken();
  await push.sync(await useToken('f'.repeat(64)), true);
  expect(taken()).toEqual(['calls none', 'messages none', ...REGISTERED]);
});

test('whoever signs out while the server is being told leaves nothing there', async () => {
  let revocation: Promise<void> | undefined;
  meanwhile = () => {
    revocation ??= push.revoke();
  };
  await push.sync(access, true);
  await revocation;
  expect(taken().filter(step => /^(calls|messages)/.test(step))).toEqual([
    'calls token',
    'calls none',
    'messages none',
  ]);
  expect(push.isReady()).toBe(false);
});

test('what fails is tried four more times', async () => {
  status = 500;
  await expect(push.sync(access, true)).rejects.toThrow('Push registration unavailable');
  const times: number[] = [];
  const begun = Date.now();
  for (let minute = 1; minute < 60; minute++) {
    taken();
    await vi.advanceTimersByTimeAsync(60_000);
    if (log.includes('calls token')) times.push((Date.now() - begun) / 60_000);
  }
  expect(times).toEqual([1, 3, 8, 23]);
});

test.each([
  ['no token', null, undefined],
  ['a token that is none', { installation: 'a'.repeat(32), token: 'a/'.repeat(20) }, 'Invalid push registration'],
])('with %s the server is told nothing', async (_name, given, failure) => {
  credentials = given;
  const outcome = await push.sync(access, true).catch(({ message }) => message);
  expect([outcome, taken().filter(step => step.includes('token'))]).toEqual([failure, []]);
});
