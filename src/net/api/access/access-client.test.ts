import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { resetDevice, sealed } from '@/core/crypto/profile/device.fixture';
import { getIdentity, nativeProfile } from '@/core/crypto/profile/native-profile';
import { keyValueStore } from '@/platform/key-value-store.memory';
import { type RunningServer, startServer } from '../../../../server/start';
import { accessClient, existingAccessClient, loadAccess, pendingInvitation, prepareAccess } from './access-client';

const invite = 'a'.repeat(64);
let server: RunningServer;

beforeAll(async () => {
  server = await startServer({ invites: [invite], log: () => {} });
});
afterAll(() => server.close());

beforeEach(async () => {
  resetDevice();
  await nativeProfile.initialize();
});

test('a link lets the profile onto the server once and for all', async () => {
  await expect(prepareAccess({ url: server.url }, 'vps-relay')).rejects.toMatchObject({ status: 401 });
  expect(await loadAccess()).toBeUndefined();

  await prepareAccess({ url: server.url, invite }, 'vps-relay');
  expect(await loadAccess()).toEqual({ url: server.url });
  const client = await existingAccessClient(`${server.url}/`, 'vps-relay');
  expect(await client.inbox()).toEqual([]);
  expect(client.outboundOwner).toBe((await getIdentity()).publicKey);
  expect([...keyValueStore.entries.values()].join()).not.toContain(client.token);
});

test('openings at the same time share the one token and name of the device', async () => {
  const clients = await Promise.all([1, 2, 3].map(() => accessClient(server.url, 'vps-relay')));
  expect(new Set(clients.map(({ token, device }) => `${token} ${device}`)).size).toBe(1);
  expect(clients[0]!.device).toMatch(/^[0-9a-f]{32}$/);
  expect((await accessClient(server.url, 'vps-relay')).token).toBe(clients[0]!.token);
});

test('a token under its older key is used, and only an opening that may write moves it', async () => {
  const identity = await getIdentity();
  const key = `roda.auth.v1:${identity.publicKey}:${server.url}`;
  await expect(existingAccessClient(server.url, 'vps-relay')).rejects.toThrow('Не найден сохранённый доступ');
  const token = 'b'.repeat(64);
  await keyValueStore.setItem(`${key}/`, sealed(token, identity));
  expect((await existingAccessClient(server.url, 'vps-relay')).token).toBe(token);
  expect(keyValueStore.entries.has(key)).toBe(false);
  expect((await accessClient(server.url, 'vps-relay')).token).toBe(token);
  expect(keyValueStore.entries.has(key)).toBe(true);
});

test('the last invitation is kept until it is removed', async () => {
  expect(await pendingInvitation('vps-relay')).toBeUndefined();
  await pendingInvitation('vps-relay', { id: 1 });
  expect(await pendingInvitation('vps-relay')).toEqual({ id: 1 });
  await pendingInvitation('vps-relay', null);
  expect(await pendingInvitation('vps-relay')).toBeUndefined();
});
