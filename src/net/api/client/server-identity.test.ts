import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { RIVU_IP_ORIGIN } from '@/net/deployment';
import { type RunningServer, startServer } from '../../../../server/start';
import { accessClient, prepareAccess } from '../access/access-client';

const serverId = 'a0000000-0000-4000-8000-000000000001';
const strangerId = 'a0000000-0000-4000-8000-000000000002';
const invite = 'a'.repeat(64);

// As in a released app, with this machine in the place of the service origin.
vi.mock('@/net/deployment', async original => ({
  ...(await original<typeof import('@/net/deployment')>()),
  SERVICE_ENDPOINT_BUILD_CONFIG: { enabled: true, expectedServerId: 'a0000000-0000-4000-8000-000000000001' },
}));

const port = Number(new URL(RIVU_IP_ORIGIN).port);
const start = (id: string) => startServer({ port, serverId: id, invites: [invite], log: () => {} });
let server: RunningServer;

beforeEach(async () => {
  resetDevice();
  await nativeProfile.initialize();
  server = await start(serverId);
});
afterEach(() => server.close());

test('a client finds its server again after an absence, and a stranger in its place learns nothing more', async () => {
  await prepareAccess({ url: RIVU_IP_ORIGIN, invite }, 'vps-relay');
  const client = await accessClient(RIVU_IP_ORIGIN, 'vps-relay');
  expect(await client.inbox()).toEqual([]);

  await server.close();
  server = await start(strangerId);
  // Time for the old connection to be given up: the call then reaches the stranger, who refuses it by its id.
  await new Promise(resolve => setTimeout(resolve, 100));
  await expect(client.inbox()).rejects.toThrow('SERVER_ID_MISMATCH');
  await expect(client.inbox()).rejects.toThrow('Direct service identity mismatch');

  await server.close();
  await expect(client.inbox()).rejects.toThrow('Network request failed');
  server = await start(serverId);
  // The new server has an empty folder: it answers, yet knows nobody.
  await expect(client.inbox()).rejects.toMatchObject({ status: 401 });
  client.close();
});
