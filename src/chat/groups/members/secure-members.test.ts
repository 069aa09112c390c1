/*
 * Tests secure groups, where the room's policy decides who belongs and the server's list comes
 * second. The mocks replace the session, the lifecycle status and the approvals with one shared
 * `relay` object, which tests set up beforehand and inspect afterwards. The hub, the removal code
 * and the policy arithmetic run for real, so a revision that rises from 1 to 2 shows exactly one
 * policy change. Stored actions are counted on the fake disk to see whether a failed step can be
 * resumed.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { device as phone } from '@/core/crypto/profile/device.fixture';
import type { SecureLifecycleStatus, SecurePolicyCheckpoint } from '@/native/secure-engine/records';
import { secureConversationId } from '@/secure/protocol/trust/chat-context';
import type { SecureGroupChange } from '@/secure/protocol/trust/group-lifecycle';
import { groupOf, idOf, newGroupChat, newPerson } from '../groups.fixture';

const [anna, boris, clara] = [newPerson('Anna'), newPerson('Boris'), newPerson('Clara')];
/**
 * The order matters: `deviceOf` takes a place in this list, and place 0, Anna, is the hub's own
 * device and the only administrator at the start.
 */
const people = [anna, boris, clara];
const group = groupOf(people);
const room = secureConversationId({ kind: 'group', groupId: group.id });
/**
 * Device ids start at 1, so place 0 has `idOf(1)`.
 */
const deviceOf = (place: number) => ({ account: people[place]!.publicKey, device: idOf(place + 1), signatureKey: '' });

/** The room as all its devices agree on it. */
const relay = vi.hoisted(() => ({
  isReady: true,
  lifecycle: undefined as SecureLifecycleStatus | undefined,
  checkpoint: {} as SecurePolicyCheckpoint,
  approved: [] as { id?: string; change: unknown }[],
  isRefusing: false,
  /** Why the group has no room. */
  lack: undefined as Error | undefined,
}));

// Vitest lifts these factories above the imports, which is why `relay` comes from `vi.hoisted`.
vi.mock('@/secure/protocol/chat/active-rule', async importOriginal => ({
  ...(await importOriginal<object>()),
  // While `lack` is set, `isSecure` goes on to `prepareChats`, which rejects with that same error.
  canLeaveNow: async () => !relay.lack,
  isSecureChatActive: async () => true,
}));
vi.mock('@/secure/protocol/chat/session-services', () => ({
  sessionServices: () => ({ prepareChats: () => Promise.reject(relay.lack) }),
}));
vi.mock('@/secure/protocol/chat/group-status', async importOriginal => ({
  ...(await importOriginal<object>()),
  secureGroupLifecycleStatus: async () => relay.lifecycle,
  // Without a lifecycle the map gets `undefined` and is empty; otherwise it holds this one group.
  secureGroupLifecycleStatuses: async () => new Map(relay.lifecycle && [[group.id, relay.lifecycle]]),
}));
vi.mock('@/secure/protocol/trust/membership', async importOriginal => ({
  ...(await importOriginal<object>()),
  // An approval is reduced to the new policy, which is all that `changeMembers` below takes from
  // it.
  approveSecureMembership: (_checkpoint: object, policy: SecurePolicyCheckpoint['policy']) => ({ policy }),
}));
vi.mock('@/secure/protocol/trust/group-lifecycle', async importOriginal => ({
  ...(await importOriginal<object>()),
  // The id is kept so that a test can see whether a retry goes out under the same one.
  approveSecureGroupLifecycle: (_group: string, id: string, change: SecureGroupChange) => ({ id, change }),
}));
vi.mock('@/secure/protocol/chat/session', () => ({
  secureMessagingSession: async () => ({
    status: async () => ({ ready: relay.isReady, instance: '', device: deviceOf(0) }),
    coordinator: {
      checkpoint: async () => relay.checkpoint,
      localCheckpoint: async () => relay.checkpoint,
      prepareGroupLifecycle: async () => relay.checkpoint,
      groupLifecycleStatus: async () => relay.lifecycle,
      synchronize: async () => {},
      // Puts the approved policy in place at once, so the checkpoint read after a removal already
      // shows it.
      async changeMembers(_room: string, { policy }: SecurePolicyCheckpoint) {
        relay.checkpoint = { ...relay.checkpoint, policy };
      },
      async groupLifecycle(_room: string, approval: { id: string; change: SecureGroupChange }) {
        // Recorded before the refusal, so failed attempts count in `approved` as well.
        relay.approved.push(approval);
        if (relay.isRefusing) throw new Error('No relay');
        // A change of role leaves the lifecycle alone; a leave turns it to `leaving`, and a close
        // to `closing`.
        if (approval.change.action !== 'role') {
          relay.lifecycle = { state: approval.change.action === 'leave' ? 'leaving' : 'closing' };
        }
      },
    },
  }),
}));

beforeEach(() => {
  const members = people.map((_person, place) => deviceOf(place));
  const policy = { conversation: room, members, administrators: [deviceOf(0).device], revision: 1 };
  const checkpoint = { policy, policyDigest: 'a'.repeat(64), epoch: 1, transcript: '' };
  // The mocks hold on to this very object, so it is refilled and never replaced. Without the
  // reset, one test's policy and approvals would reach the next.
  Object.assign(relay, { isReady: true, isRefusing: false, lack: undefined, approved: [], checkpoint });
  relay.lifecycle = { state: 'active' };
});

/**
 * Counts the stored actions of both kinds, removals and lifecycle changes.
 */
const kept = () => [...phone.disk.keys()].filter(key => /group-(secure-removal|lifecycle)\.v3/.test(key)).length;

test('a member loses the keys first, and the group follows the server', async () => {
  const { hub, server } = await newGroupChat(anna, group);
  // The keys are gone but the server still lists Clara, so the call fails and its action stays
  // stored.
  await expect(hub.remove(group.id, clara.publicKey)).rejects.toThrow('Удаление ключей подтверждено.');
  expect(relay.checkpoint.policy).toMatchObject({ revision: 2, members: [deviceOf(0), deviceOf(1)] });
  expect(kept()).toBe(1);
  server.groups = [groupOf([anna, boris], { revision: 2 })];
  expect(await hub.remove(group.id, clara.publicKey)).toMatchObject({ revision: 2 });
  // The second call finds her out of the room already: the policy stays at revision 2 and the
  // stored action is dropped.
  expect([relay.checkpoint.policy.revision, kept()]).toEqual([2, 0]);
});

test('who has left without the room loses its keys as soon as an administrator hears of it', async () => {
  const { hub, server } = await newGroupChat(anna, group);
  server.groups = [groupOf([anna, boris], { revision: 2 })];
  await hub.refresh();
  expect(relay.checkpoint.policy).toMatchObject({ revision: 2, members: [deviceOf(0), deviceOf(1)] });
  // Another refresh finds nobody too many, so no second policy change is made.
  await hub.refresh();
  expect(relay.checkpoint.policy.revision).toBe(2);
});

test('nobody is let in without the keys, and who was is put out by the server', async () => {
  const dora = newPerson('Dora');
  // Dora is in the group but not in the room, whose policy holds only the three people above.
  const { hub, server } = await newGroupChat(anna, groupOf([...people, dora]));
  await expect(hub.add(group.id, [newPerson('Eva')])).rejects.toThrow('пока нельзя добавить участников');
  // The outcome of the call is set aside; what counts is the request that went out and the
  // untouched policy.
  await hub.remove(group.id, dora.publicKey).catch(() => {});
  expect(server.sent('/api/groups/members/remove')).toMatchObject([{ publicKey: dora.publicKey }]);
  expect(relay.checkpoint.policy.revision).toBe(1);
});

test('a group that can’t become secure holds nobody, unless its keys are on another phone', async () => {
  relay.lifecycle = undefined;
  // This code is the one failure that `isSecure` passes on. With the plain error further down, the
  // group counts as an ordinary one and the leave goes to the server, which is the single request
  // counted.
  relay.lack = Object.assign(new Error('Elsewhere'), { code: 'AUTOMATIC_RECOVERY_REQUIRED' });
  const { hub, server } = await newGroupChat(anna, group);
  await expect(hub.leave(group.id)).rejects.toThrow('Elsewhere');
  relay.lack = new Error('Two administrators');
  await hub.leave(group.id).catch(() => {});
  expect(server.sent('/api/groups/leave')).toHaveLength(1);
});

test('only a confirmed administrator removes others', async () => {
  const { hub } = await newGroupChat(anna, group);
  const { policy } = relay.checkpoint;
  // Boris's device becomes the only administrator, so the hub's own device loses the right.
  relay.checkpoint = { ...relay.checkpoint, policy: { ...policy, administrators: [deviceOf(1).device] } };
  await expect(hub.remove(group.id, clara.publicKey)).rejects.toThrow('только подтверждённый администратор');
  await expect(hub.remove(group.id, 'x')).rejects.toThrow('Неверный участник общего чата.');
});

test('an action that failed goes on under the same name, and one that was done before changes nothing', async () => {
  const { hub } = await newGroupChat(anna, group);
  relay.isRefusing = true;
  await expect(hub.role(group.id, boris.publicKey, 'admin')).rejects.toThrow('No relay');
  relay.isRefusing = false;
  await hub.role(group.id, boris.publicKey, 'admin');
  const [first, again] = relay.approved;
  expect(again).toEqual({ ...first, change: { action: 'role', target: boris.publicKey, role: 'admin' } });
  // Boris is listed as a member still, so asking for that role needs no approval and the count
  // stays at 2.
  await hub.role(group.id, boris.publicKey, 'member');
  expect([relay.approved.length, kept()]).toEqual([2, 0]);
  // The key is well formed but belongs to nobody in the group.
  await expect(hub.role(group.id, 'b'.repeat(64), 'admin')).rejects.toThrow('уже не состоит');
});

test('who leaves waits for the others to take the keys away, and reads on until then', async () => {
  const { hub, server } = await newGroupChat(anna, group);
  expect(await hub.leave(group.id)).toMatchObject({ secureLifecycle: { state: 'leaving' } });
  expect(hub.error).toContain('Выход подтверждён вашим устройством.');
  expect([hub.conversations.get(group.id)!.readOnly, kept()]).toEqual([true, 0]);
  // Leaving again while the first leave is pending adds no second approval.
  await hub.leave(group.id);
  expect(relay.approved).toHaveLength(1);
  await expect(hub.delete(group.id)).rejects.toThrow('Выход уже запрошен.');
  await expect(hub.role(group.id, boris.publicKey, 'admin')).rejects.toThrow('уже завершено');
  await expect(hub.update(group.id, { title: 'New' })).rejects.toThrow('Изменения недоступны.');
  expect(server.sent('/api/groups/leave')).toEqual([]);
});

test('a message reaches exactly those for whom it was written', async () => {
  const { hub, server } = await newGroupChat(anna, group);
  const checkpoint = { room, device: idOf(1), epoch: 1, policyDigest: 'a'.repeat(64) };
  // Each call overrides one field of a matching checkpoint, so a refusal can be traced to that
  // field.
  const check = (more: object = {}) => hub.assertSecureAudience(group, { ...checkpoint, ...more });
  await check();
  const changed = 'Состав чата изменился.';
  await expect(check({ policyDigest: 'b'.repeat(64) })).rejects.toThrow(changed);
  await expect(check({ room: 'b'.repeat(64) })).rejects.toThrow(changed);
  // The checkpoint is the same as in the first check, but the server now lists Dora, whom the room
  // doesn't hold, so it no longer passes.
  server.groups = [groupOf([...people, newPerson('Dora')], { revision: 2 })];
  await hub.syncGroups();
  await expect(check()).rejects.toThrow(changed);
});
