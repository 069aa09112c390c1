import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import type { SecureChatContext } from '@/native/secure-engine/records';
import { type RunningServer, startServer } from './start';
import { SecureClient } from './testing/secure-client';
import { newGroup } from './testing/test-group';
import { connect, registeredPerson } from './testing/test-person';

const folder = mkdtempSync(join(tmpdir(), 'rivu-'));
let server: RunningServer;
const start = async (port = 0) => {
  server = await startServer({ folder, port, development: true, hasSecureRelay: true, log: () => {} });
};
beforeAll(() => start());
afterAll(async () => {
  await server.close();
  rmSync(folder, { recursive: true });
});

/** Anna with two friends, each with a secure device. */
async function friends() {
  const names = ['anna', 'boris', 'clara'];
  const clients = await Promise.all(names.map(async name => new SecureClient(await registeredPerson(name, server))));
  const [anna, boris, clara] = clients as [SecureClient, SecureClient, SecureClient];
  const pairEpoch = await connect(anna.person, boris.person);
  await connect(anna.person, clara.person);
  const accounts = [anna.account, boris.account].sort() as [string, string];
  const pair: SecureChatContext = { kind: 'peer', accounts, pairEpoch };
  const groupId = await newGroup(anna.person, [boris.person, clara.person]);
  const group: SecureChatContext = { kind: 'group', groupId };
  for (const client of clients) await client.begin();
  return { anna, boris, clara, all: [anna, boris, clara], pair, group, groupId };
}

/** Exchanges until nobody has anything new. */
async function settle(clients: readonly SecureClient[]): Promise<void> {
  for (let round = 0; round < 4; round++) for (const client of clients) await client.synchronize();
}

/** Everybody has the same members at the same epoch, and the same messages. */
async function expectAgreement(room: string, clients: readonly SecureClient[], texts: readonly string[]) {
  const states = await Promise.all(clients.map(client => client.coordinator.localCheckpoint(room)));
  for (const state of states) expect(state).toEqual(states[0]);
  for (const client of clients)
    expect([client.person.name, client.textsIn(room).sort()]).toEqual([client.person.name, [...texts].sort()]);
  return states[0]!.policy;
}

it('members come and go, roles change, one leaves and one closes', async () => {
  const { anna, boris, clara, all, group, groupId } = await friends();
  const room = await anna.create(group, [boris, clara]);
  for (const other of [boris, clara]) await other.join(group);
  for (const client of all) await client.say(room, client.person.name);
  await settle(all);
  await expectAgreement(room, all, ['anna', 'boris', 'clara']);

  await anna.changeGroup(room, groupId, { action: 'role', target: boris.account, role: 'admin' });
  await settle(all);
  // Two administrators at the same time: one of them comes first, and the other after that.
  const isClara = ({ account }: { account: string }) => account === clara.account;
  await Promise.all([
    anna.changeMembers(room, ({ members }) => members.filter(member => !isClara(member))),
    boris.say(room, 'meanwhile'),
  ]);
  await settle(all);
  expect((await expectAgreement(room, [anna, boris], ['anna', 'boris', 'clara', 'meanwhile'])).members).toHaveLength(2);
  await anna.say(room, 'without Clara');
  await settle(all);
  expect(clara.textsIn(room)).not.toContain('without Clara');
  await expect(clara.say(room, 'too late')).rejects.toThrow();

  const member = await clara.member();
  await boris.changeMembers(room, ({ members }) => [...members, member]);
  await clara.join(group);
  await clara.say(room, 'back');
  await settle(all);
  await expectAgreement(room, [anna, boris], ['anna', 'boris', 'clara', 'meanwhile', 'without Clara', 'back']);

  await boris.changeGroup(room, groupId, { action: 'leave' });
  await settle(all);
  expect((await boris.coordinator.groupLifecycleStatus(room))?.state).toBe('left');
  await anna.changeGroup(room, groupId, { action: 'close' });
  await settle(all);
  for (const client of [anna, clara]) {
    expect((await client.coordinator.groupLifecycleStatus(room))?.state).toBe('closed');
  }
  for (const client of all) expect(await client.waiting()).toEqual([]);
});
