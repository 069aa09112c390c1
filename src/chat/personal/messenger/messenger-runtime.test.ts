import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { androidReceptionEnabled } from '@/android/reception/reception-state';
import { device, resetDevice, SERVER, sealed } from '@/core/crypto/profile/device.fixture';
import { getIdentity, nativeProfile } from '@/core/crypto/profile/native-profile';
import { accountChanged } from '@/model/contacts/account-listeners';
import { provideNativeModule } from '@/native/find-module.memory';
import { androidRuntimeStandIn } from '@/native/stand-ins/android-runtime';
import { wakeRequestsOperations } from '../polling/poll-pauses';
import { signIn } from './messenger.fixture';
import { attachMessengerRuntime, type MessengerRuntimeState, watchAndroidBackgroundPolicy } from './messenger-runtime';
import { type RestoredHub, restoreMessengerFromPush } from './push-restore';

let state: MessengerRuntimeState;
let detach = () => {};
const phone = { ...androidRuntimeStandIn };

function attach(): void {
  detach = attachMessengerRuntime(news => {
    state = news;
  });
}

const hubOf = (owner: string) =>
  vi.waitFor(() => {
    expect(state.hub?.publicKey).toBe(owner);
    return state.hub!;
  });

beforeEach(async () => {
  vi.spyOn(wakeRequestsOperations, 'poll').mockResolvedValue();
  provideNativeModule('RuzeZivuvorIzovera', Object.assign(phone, androidRuntimeStandIn));
  resetDevice();
  await nativeProfile.initialize();
});

afterEach(async () => {
  detach();
  if (!nativeProfile.isSignedOut()) await nativeProfile.signOut().catch(() => {});
});

test('each profile has a hub of its own, and nobody signed in has none', async () => {
  const anna = await signIn('anna');
  attach();
  const first = await hubOf(anna);
  first.seen.noteRead('c'.repeat(64), 1);
  await first.saveLocal();
  detach();
  expect(first.closed).toBe(false);
  attach();
  expect(state.hub).toBe(first);

  await nativeProfile.signOut(true);
  await nativeProfile.finishDeletedProfile();
  expect([first.closed, state.hub]).toEqual([true, undefined]);
  const boris = await signIn('boris');
  nativeProfile.changed();
  const second = await hubOf(boris);
  await first.saveLocal();
  expect([...second.seen.record().reads]).toEqual([]);
  expect([...device.disk.keys()].filter(key => key.includes(anna))).toEqual([]);
});

test('a new device token brings a new hub; a changed contact does not', async () => {
  const owner = await signIn('anna');
  attach();
  const first = await hubOf(owner);
  accountChanged();
  await new Promise(resolve => setTimeout(resolve, 400));
  expect(state.hub).toBe(first);

  device.disk.set(`roda.auth.v1:${owner}:${SERVER}`, sealed('f'.repeat(64), await getIdentity()));
  accountChanged();
  await vi.waitFor(() => expect(state.hub?.publicKey && state.hub !== first).toBe(true));
  expect(first.closed).toBe(true);
});

test('data that cannot be read is told, and stays', async () => {
  const owner = await signIn('anna');
  device.disk.set(`roda.calls.v1:${owner}`, 'damaged');
  attach();
  await vi.waitFor(() => expect(state.error).toContain('Они не удалены'));
  expect(state.hub).toBeUndefined();
  expect(device.disk.get(`roda.calls.v1:${owner}`)).toBe('damaged');
});

test('messages do not wait for the answer to the question for notices, and its failure is told later on', async () => {
  const owner = await signIn('anna');
  let answer = () => {};
  phone.requestNotifications = () => new Promise<void>(resolve => (answer = resolve));
  attach();
  await hubOf(owner);
  answer();
  await vi.waitFor(() => expect(androidReceptionEnabled()).toBe(true));
  const errors: string[] = [];
  const unwatch = watchAndroidBackgroundPolicy(error => errors.push(error));
  phone.notificationStatus = async () => {
    throw Object.assign(new Error('The service is null'), { code: 'ERR_UNEXPECTED' });
  };
  detach();
  attach();
  await vi.waitFor(() => expect(errors.at(-1)).toContain('Не удалось запустить службу'));
  expect(state.hub?.closed).toBe(false);
  unwatch();
});

test('two pushes share one hub, for the profile that the phone receives for', async () => {
  const owner = await signIn('anna');
  const [first, second] = (await Promise.all(['1', '2'].map(restoreMessengerFromPush))) as RestoredHub[];
  expect(first!.hub.publicKey).toBe(owner);
  expect(second!.hub).toBe(first!.hub);
  await nativeProfile.signOut();
  expect(first!.isCurrent()).toBe(false);
  expect(await restoreMessengerFromPush('3')).toBe(false);
});

test('a push that may no longer run, or whose profile was replaced meanwhile, brings up nothing', async () => {
  await signIn('anna');
  phone.pushWakeAllowed = async () => false;
  expect(await restoreMessengerFromPush()).toBe(false);
  let asked = 0;
  phone.receptionWorkAllowed = async () => {
    if (++asked === 3) await nativeProfile.signOut();
    return true;
  };
  expect(await restoreMessengerFromPush('1')).toBe(false);
  attach();
  expect(state.hub).toBeUndefined();
});
