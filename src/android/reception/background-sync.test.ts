import { beforeEach, expect, test, vi } from 'vitest';
import { resetDevice, sealed } from '@/core/crypto/profile/device.fixture';
import { getIdentity, nativeProfile } from '@/core/crypto/profile/native-profile';
import { provideNativeModule } from '@/native/find-module.memory';
import { appState } from '@/platform/app-state.memory';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { beginAndroidReceptionWork, stopAndroidBackground, syncAndroidBackground } from './background-sync';
import { androidReceptionEnabled } from './reception-state';

const URL = 'https://rivu.test';
const TOKEN = 'e'.repeat(64);

const runtime = {
  notificationStatus: async () => ({ running: true }),
  startBackground: vi.fn(async () => {}),
  stopBackground: vi.fn(async () => {}),
  requestNotifications: vi.fn(async () => true),
  prepareReceptionWork: vi.fn(async () => {}),
  receptionWorkAllowed: async (ticket: string) => ticket === 'allowed',
  signalReceptionAllowed: async () => true,
};

async function joinServer(): Promise<object> {
  const identity = await getIdentity();
  await keyValueStore.setItem(`roda.server-access.v1:${identity.publicKey}`, sealed({ url: URL }, identity));
  await keyValueStore.setItem(`roda.auth.v1:${identity.publicKey}:${URL}/`, sealed(TOKEN, identity));
  return { url: URL, token: TOKEN, owner: identity.publicKey };
}

beforeEach(async () => {
  vi.clearAllMocks();
  provideNativeModule('RuzeZivuvorIzovera', runtime);
  appState.change('active');
  resetDevice();
  await nativeProfile.initialize();
});

test('the service runs for whoever has a server, and permission is asked for once', async () => {
  await syncAndroidBackground({ askPermission: true });
  expect(runtime.startBackground).not.toHaveBeenCalled();
  expect(runtime.stopBackground).toHaveBeenCalledOnce();

  const access = await joinServer();
  await syncAndroidBackground({ askPermission: true });
  await syncAndroidBackground({ askPermission: true });
  expect(runtime.startBackground).toHaveBeenCalledWith(expect.objectContaining({ ...access, forceService: false }));
  expect(runtime.requestNotifications).toHaveBeenCalledOnce();
  expect(androidReceptionEnabled()).toBe(true);

  await stopAndroidBackground();
  expect(androidReceptionEnabled()).toBe(false);
  expect(runtime.stopBackground).toHaveBeenCalledTimes(2);
});

test('work that the service has begun gets the access in place of the service, calls aside', async () => {
  const access = await joinServer();
  const ends = ['withdrawn', 'allowed'].map(beginAndroidReceptionWork);
  await syncAndroidBackground();
  expect(runtime.prepareReceptionWork).toHaveBeenCalledWith('allowed', expect.objectContaining(access));
  expect(runtime.startBackground).not.toHaveBeenCalled();
  await syncAndroidBackground({ forceService: true });
  expect(runtime.startBackground).toHaveBeenCalledOnce();
  for (const end of ends) end();
});

test('a call does not wait for the answer to the question for notices', async () => {
  await joinServer();
  runtime.requestNotifications.mockReturnValueOnce(new Promise(() => {}));
  void syncAndroidBackground({ askPermission: true });
  await vi.waitFor(() => expect(runtime.requestNotifications).toHaveBeenCalled());
  await syncAndroidBackground({ forceService: true });
  expect(runtime.startBackground).toHaveBeenCalledOnce();
});

test('a stop ends what has begun before it', async () => {
  await joinServer();
  const sync = syncAndroidBackground();
  await stopAndroidBackground();
  await sync;
  expect(runtime.startBackground).not.toHaveBeenCalled();
  expect(androidReceptionEnabled()).toBe(false);
});
