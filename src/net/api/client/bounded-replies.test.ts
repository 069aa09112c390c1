import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { resetDevice } from '@/core/crypto/profile/device.fixture';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { type FaultyServer, stalls, startFaultyServer, trickles } from '@/net/test-server/faulty-server';
import { quickenTime } from '@/net/test-server/quick-time';
import { ServerClient } from './server-client';

// A device that can read replies under a limit.
vi.mock('@/net/route/platform-fetches', async original => {
  const adapters = await original<typeof import('@/net/route/platform-fetches')>();
  return { ...adapters, fetchServerControl: adapters.fetchGroupPartUpload };
});

let server: FaultyServer;
let client: ServerClient;

beforeAll(async () => {
  resetDevice();
  await nativeProfile.initialize();
  server = await startFaultyServer();
  client = new ServerClient(server.url, 'c'.repeat(64), 'vps-relay');
  quickenTime(30);
});
afterAll(async () => {
  vi.unstubAllGlobals();
  await server.close();
});

test('a slow reply may take longer than a stalled one', async () => {
  server.answer(trickles('{"a":1}'));
  expect(await client.request('/api/inbox')).toEqual({ a: 1 });
  server.answer(stalls('{"a"'));
  await expect(client.request('/api/inbox')).rejects.toThrow('Сервер не ответил вовремя.');
});

test('a reply beyond the limit of its path is refused', async () => {
  server.answer(stalls(`"${'a'.repeat(140_000)}"`));
  await expect(client.request('/api/blocks')).rejects.toThrow('Неверный ответ сервера.');
});
