import { expect, test } from 'vitest';
import { cutsTheConnection, replies } from '@/net/test-server/faulty-server';
import { signedInClient } from '@/net/test-server/signed-in-client';
import { repeatLostRequests } from './lost-requests';

const given = signedInClient();

test('a request that gets lost is repeated, one that is refused is not', async () => {
  repeatLostRequests(given.client);
  given.server.answer(cutsTheConnection, cutsTheConnection, replies({ rooms: [] }));
  expect(await given.client.secureRooms('d'.repeat(32))).toMatchObject({ rooms: [] });
  expect(given.server.requests).toHaveLength(3);

  given.server.answer(replies({ error: 'Нет' }, 403));
  await expect(given.client.secureMessagingPolicy()).rejects.toThrow('Нет');
  expect(given.server.requests).toHaveLength(4);
});
