import { expect, test, vi } from 'vitest';
import { RIVU_IP_ORIGIN } from '../deployment';
import { createServerRoute } from './server-route';

test('a server with one address is looked for once, by all who wait for it together', async () => {
  const fetch = vi.fn(async () => Promise.reject(new TypeError('Network request failed')));
  const route = createServerRoute({ fetch });
  const request = () => route.request(`${RIVU_IP_ORIGIN}/api/inbox`).catch(() => {});
  await request();
  fetch.mockClear();
  await Promise.all([request(), request()]);
  expect(fetch.mock.calls).toEqual([[`${RIVU_IP_ORIGIN}/health`, expect.anything()]]);
});
