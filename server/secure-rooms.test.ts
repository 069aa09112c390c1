import { afterAll, beforeAll, expect, it } from 'vitest';
import type { SecureChatContext } from '@/native/secure-engine/records';
import { type RunningServer, startServer } from './start';
import { SecureClient } from './testing/secure-client';
import { newGroup } from './testing/test-group';
import { connect, registeredPerson } from './testing/test-person';

let server: RunningServer;
let anna: SecureClient;
let boris: SecureClient;
let clara: SecureClient;
let pair: SecureChatContext;
let group: SecureChatContext & { kind: 'group' };

beforeAll(async () => {
  server = await startServer({ development: true, hasSecureRelay: true, log: () => {} });
  [anna, boris, clara] = (await Promise.all(
    ['anna', 'boris', 'clara'].map(async name => new SecureClient(await registeredPerson(name, server))),
  )) as [SecureClient, SecureClient, SecureClient];
  const pairEpoch = await connect(anna.person, boris.person);
  await connect(anna.person, clara.person);
  pair = { kind: 'peer', accounts: [anna.account, boris.account].sort() as [string, string], pairEpoch };
  group = { kind: 'group', groupId: await newGroup(anna.person, [boris.person, clara.person]) };
  for (const client of [anna, boris, clara]) await client.begin();
});
afterAll(() => server.close());

it('a personal and a common room', async () => {
  const room = await anna.create(pair, [boris]);
  await boris.join(pair);
  await anna.say(room, 'Hi');
  await boris.synchronize();
  await boris.say(room, 'Hello');
  await anna.synchronize();
  expect(anna.textsIn(room)).toEqual(['Hi', 'Hello']);
  expect(boris.textsIn(room)).toEqual(['Hi', 'Hello']);

  const common = await anna.create(group, [boris, clara]);
  await boris.join(group);
  await clara.join(group);
  for (const client of [anna, boris, clara]) await client.say(common, client.person.name);
  for (const client of [anna, boris, clara]) await client.synchronize();
  for (const client of [anna, boris, clara]) expect(client.textsIn(common)).toEqual(['anna', 'boris', 'clara']);
});
