import { resetDevice } from '@/core/crypto/profile/device.fixture';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { accessClient, prepareAccess } from '@/net/api/access/access-client';
import { startServer } from '../server/start';
import { compare } from './compare';

const CALLS = 1000;
const AT_A_TIME = 8;

const invite = 'a'.repeat(64);
const server = await startServer({ invites: [invite], log: () => {} });
resetDevice();
await nativeProfile.initialize();
await prepareAccess({ url: server.url, invite }, 'vps-relay');
const client = await accessClient(server.url, 'vps-relay');
const headers = { Authorization: `Bearer ${client.token}` };

async function inRows(call: () => Promise<unknown>): Promise<void> {
  await Promise.all(
    Array.from({ length: AT_A_TIME }, async () => {
      for (let done = 0; done < CALLS / AT_A_TIME; done++) await call();
    }),
  );
}

await compare(`${CALLS} small calls, against bare fetch`, {
  wanted: 1 / 1.5,
  baseline: () => inRows(async () => (await fetch(`${server.url}/api/blocks`, { headers })).json()),
  candidate: () => inRows(() => client.request('/api/blocks')),
});

client.close();
await server.close();
