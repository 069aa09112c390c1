/*
 * Checks when `repeatLostRequests` sends a request again, by counting what reaches the test
 * server. Cut connections stand for lost requests, and an error reply for a refused one.
 */
import { expect, test, vi } from 'vitest';
import { cutsTheConnection, replies } from '@/net/test-server/faulty-server';
import { quickenTime } from '@/net/test-server/quick-time';
import { signedInClient } from '@/net/test-server/signed-in-client';
import { repeatLostRequests } from './lost-requests';

const given = signedInClient();

test('a request that gets lost is repeated, one that is refused is not', async () => {
  repeatLostRequests(given.client);
  given.server.answer(cutsTheConnection, cutsTheConnection, replies({ rooms: [] }));
  expect(await given.client.secureRooms('d'.repeat(32))).toMatchObject({ rooms: [] });
  // Two cut attempts and the one that was answered.
  expect(given.server.requests).toHaveLength(3);

  given.server.answer(replies({ error: 'Нет' }, 403));
  await expect(given.client.secureMessagingPolicy()).rejects.toThrow('Нет');
  // The count goes on from 3, so the refused request was sent just once.
  expect(given.server.requests).toHaveLength(4);
});

test('nobody waits for repeats where there is no connection, or the client has made them', async () => {
  repeatLostRequests(given.client);
  given.server.answer(cutsTheConnection);
  // The first reading is 0 and later ones 5000, so the attempt seems to have taken five seconds,
  // and no repeat follows.
  const now = vi.spyOn(performance, 'now').mockReturnValueOnce(0).mockReturnValue(5000);
  await expect(given.client.secureMessagingPolicy()).rejects.toThrow(TypeError);
  now.mockRestore();
  expect(given.server.requests).toHaveLength(1);

  quickenTime(20);
  await expect(given.client.request('/api/secure-messaging/v3/files/read?index=0')).rejects.toThrow(TypeError);
  // One request from before and three attempts of the client's own; repeats on top would make it
  // more.
  expect(given.server.requests).toHaveLength(4);
});
