/*
 * Takes profiles through sign-in, interruption and sign-out with `secureProfileLifecycle`
 * installed as the profile store's hooks. The first test talks to a server started for the whole
 * run, while the other two use fixture people and need only the device's own storage. The tests
 * share global providers, so the device is reset and the hooks are provided again before each one.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { hex } from '@/core/crypto/codecs';
import {
  copyOfDevice,
  resetDevice,
  SERVER,
  sealed,
  somebody,
  startApp,
  withFailingWrite,
} from '@/core/crypto/profile/device.fixture';
import { nativeProfile, provideProfileServices } from '@/core/crypto/profile/native-profile';
import { setPairState } from '@/core/storage/history/pair-state';
import { provideNativeModule } from '@/native/find-module.memory';
import { systemShareStandIn } from '@/native/stand-ins/system-share';
import { accessClient } from '@/net/api/access/access-client';
import { LegacyWriteBlockedError } from '@/net/api/fence/legacy-write-fence';
import { provideChatRecovery } from '@/net/api/fence/unused-recovery';
import { randomBytes } from '@/platform/random';
import { type RunningServer, startServer } from '../../../../server/start';
import { connect, registeredPerson, someBox } from '../../../../server/testing/test-person';
import { allowUnusedChatRecovery, readOrdinaryChatRecoveryOrigin } from '../chat/ordinary-permit';
import { prepareSecureChat, sendSecureChat } from '../chat/sending';
import { secureMessaging } from '../engine/bridge';
import { secureProfileLifecycle } from './lifecycle';

let server: RunningServer;

beforeAll(async () => {
  server = await startServer({ development: true, log: () => {} });
});
afterAll(() => server.close());

beforeEach(() => {
  resetDevice();
  provideProfileServices({ lifecycle: secureProfileLifecycle, clearPreparedMediaOwner: async () => {} });
  // Needed every time, because the first test withdraws this provider halfway through.
  provideChatRecovery({ allow: allowUnusedChatRecovery, readOrigin: readOrdinaryChatRecoveryOrigin });
});

test('after a sign-in to an existing account the server decides whether ordinary messages leave', async () => {
  const [anna, boris] = [await registeredPerson('Anna', server), await registeredPerson('Boris', server)];
  const epoch = await connect(anna, boris);
  const identity = { publicKey: anna.key, secretKey: hex(anna.secretKey), historyKey: hex(randomBytes(32)) };
  await nativeProfile.initialize();
  await nativeProfile.commit(identity, anna.login, server.url, [
    [`roda.auth.v1:${anna.key}:${server.url}`, sealed(anna.token, identity)],
    [`roda.server-access.v1:${anna.key}`, sealed({ url: server.url }, identity)],
  ]);
  await setPairState(anna.key, boris.key, { epoch, active: true, cleaned: true });
  // The block comes from `beforeActivate`, which begins the instance with `legacyBlocked` set.
  expect(await secureMessaging.status(anna.key)).toMatchObject({ legacyBlocked: true, unusedRecovery: true });

  const client = await accessClient(server.url, 'vps-relay');
  const target = { kind: 'peer', peer: boris.key } as const;
  const message = { type: 'text', time: 1, data: {} };
  const id = 'a'.repeat(32);
  // A function, since the identical request is sent twice: once with the recovery provider in
  // place and once without.
  const send = () =>
    client.request('/api/envelope', { recipient: boris.key, id, kind: 'message', contentType: 'text', ...someBox() });
  // False here, and undefined below, mean that the secure path did not take the message, so the
  // ordinary one is left to carry it.
  expect(await sendSecureChat(anna.key, target, id, message)).toBe(false);
  expect(await prepareSecureChat(anna.key, target)).toBeUndefined();
  await send();
  expect((await boris.get('/api/inbox')).body.items).toMatchObject([{ id, sender: anna.key }]);

  // Nothing but the provider changes between the two sends, so the refusal shows that it was what
  // let the first one past the block.
  provideChatRecovery(undefined);
  await expect(send()).rejects.toThrow(LegacyWriteBlockedError);
  client.close();

  await nativeProfile.signOut();
  // The instance never became ready, so `retire` stages no device for the server, yet the engine's
  // state is still dropped.
  expect(await secureMessaging.status(anna.key)).toBeNull();
});

test('a sign-in that was cut off at any write is finished by the next start', async () => {
  const anna = somebody('anna');
  const { publicKey } = anna.identity;
  const signIn = async () => {
    const store = await startApp();
    await store.commit(anna.identity, anna.login, SERVER, anna.values);
  };
  const before = copyOfDevice();
  // With no limit on the writes nothing fails, and the run yields how many writes a whole sign-in
  // makes.
  const writes = await withFailingWrite(Number.POSITIVE_INFINITY, 'killed', signIn);
  // Cuts the sign-in off at each write in turn: with 5 writes, the rounds let 0, 1, 2, 3 and 4 of
  // them land.
  for (let landed = 0; landed < writes; landed++) {
    resetDevice(before);
    // Clears the instance an earlier round may have left in the engine, so that every round begins
    // without one.
    await secureMessaging.retire(publicKey);
    await withFailingWrite(landed, 'killed', signIn);
    const store = await startApp();
    // The cut came too early for a profile to be there after the restart, so there is no instance
    // to check.
    if (store.loadedIdentity() === null) continue;
    expect(await secureMessaging.status(publicKey)).toMatchObject({ legacyBlocked: true, ready: false });
  }
});

test('what was shared in the last moment before a sign-out waits for the next sign-in', async () => {
  const anna = somebody('anna');
  const store = await startApp();
  await store.commit(anna.identity, anna.login, SERVER, anna.values);
  let jobs = '[]';
  provideNativeModule('RivuSystemShare', {
    ...systemShareStandIn,
    jobs: async () => jobs,
    // The job turns up only when the context is set, after the sign-out has already found the
    // queue empty.
    async setContext() {
      jobs = '[{"v":1}]';
    },
  });
  await store.signOut();
  // Succeeds although a job waits: the sign-out left no working device, and without one activation
  // doesn't ask about shared items.
  await store.commit(anna.identity, anna.login, SERVER, anna.values);
  expect(store.loadedIdentity()?.publicKey).toBe(anna.identity.publicKey);
  // `beforeClose` asks about shared items whether or not a device is ready, so the waiting job now
  // stops the sign-out.
  await expect(store.signOut()).rejects.toThrow('Дождитесь отправки вложений');
  provideNativeModule('RivuSystemShare', null);
});
