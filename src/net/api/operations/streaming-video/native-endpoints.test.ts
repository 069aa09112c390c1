import { expect, test, vi } from 'vitest';
import { RIVU_IP_ORIGIN } from '@/net/deployment';
import { serverTransportFailed } from '@/net/route/server-route';
import { signedInClient } from '@/net/test-server/signed-in-client';
import { startServer } from '../../../../../server/start';
import { ServerClient } from '../../client/server-client';

const serverId = 'a0000000-0000-4000-8000-000000000001';

// As in a released app, with this machine in the place of the service origin.
vi.mock('@/net/deployment', async original => ({
  ...(await original<typeof import('@/net/deployment')>()),
  SERVICE_ENDPOINT_BUILD_CONFIG: { enabled: true, expectedServerId: 'a0000000-0000-4000-8000-000000000001' },
}));

const given = signedInClient();

test('the native side learns no address before the server has proved who it is', async () => {
  const peer = 'a'.repeat(64);
  const id = 'c'.repeat(32);
  const client = new ServerClient(RIVU_IP_ORIGIN, given.client.token, 'vps-relay');
  const uploader = vi.fn(async () => ({ ok: true, uploaded: [0], contiguousSegments: 1, segmentCount: 1 }));
  const upload = () =>
    client.putMediaV2OpaqueSegments(peer, id, [{ index: 0, sealedRef: 'blob', wireBytes: 16 }], uploader);
  await expect(upload()).rejects.toThrow('Network request failed');
  expect(uploader).not.toHaveBeenCalled();

  const server = await startServer({ port: Number(new URL(RIVU_IP_ORIGIN).port), serverId, log: () => {} });
  expect(client.readyMediaUploadEndpoint()).toBeUndefined();
  await upload();
  expect(uploader).toHaveBeenCalledWith(
    expect.objectContaining({
      origin: server.url,
      headers: expect.objectContaining({ 'X-Rivu-Server-Id': serverId }),
    }),
  );
  const failMeanwhile = async () => serverTransportFailed(RIVU_IP_ORIGIN, server.url);
  await expect(client.resolveMediaUploadEndpoint('/api/media-v2/segments', undefined, failMeanwhile)).rejects.toThrow(
    'Direct service verification superseded',
  );
  client.close();
  await server.close();
});
