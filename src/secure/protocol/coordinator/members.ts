/*
 * Turns an approval into an engine operation on a room that this device already has: devices in or
 * out, a role, leaving, closing. The approval is checked against the room's present checkpoint
 * first, and the policy or action that comes out of that check is what the engine gets. Changes of
 * members and roles are first rebased onto that checkpoint and run inside againstOthers after
 * prepareRoom, while leaving and closing go straight to the engine. The two readers at the end
 * change nothing and also serve rooms that are no longer active.
 */
import type { SecureDeviceCard, SecureLifecycleStatus, SecurePolicyCheckpoint } from '@/native/secure-engine/records';
import {
  assertTrustedSecureGroupLifecycle,
  rebaseSecureGroupLifecycleApproval,
  type SecureGroupLifecycleApproval,
} from '../trust/group-lifecycle';
import {
  assertTrustedSecureMembership,
  rebaseSecureMembershipApproval,
  type SecureMembershipApproval,
} from '../trust/membership';
import { asCheckpoint, type CoordinatorCore } from './core';
import { demand } from './error';
import { flushLocked } from './flush';
import { claimFor } from './key-packages';
import { canClose } from './lifecycle-progress';
import { roomContext } from './room-context';
import { requireMain, validateCards } from './rooms';
import { againstOthers, prepareRoom } from './sending';

/** Lets devices in, or takes some out, as approved. */
export async function changeMembers(
  core: CoordinatorCore,
  room: string,
  approval: SecureMembershipApproval,
  cards: readonly SecureDeviceCard[],
  now: number,
): Promise<void> {
  requireMain(core);
  // Kept outside the callback, so that a further run of it would start from the approval as last
  // rebased.
  let current = approval;
  await againstOthers(core, room, async () => {
    await prepareRoom(core, room);
    const state = await core.room(room);
    demand(state?.active === true, 'SECURE_ROOM_NOT_JOINED');
    const status = await core.device();
    const { instance } = status;
    const checkpoint = asCheckpoint(state);
    current = rebaseSecureMembershipApproval(current, checkpoint, instance);
    const policy = assertTrustedSecureMembership(current, checkpoint, instance);
    const isIn = (list: typeof policy.members, id: string) => list.some(({ device }) => device === id);
    // Devices are compared by id alone. With a and b in the room, a policy of a, b and c adds c,
    // and a policy of a alone is a removal. A policy of a and c would be both at once, which is
    // refused below.
    const added = policy.members.filter(({ device }) => !isIn(checkpoint.policy.members, device));
    const isRemoval = checkpoint.policy.members.some(({ device }) => !isIn(policy.members, device));
    demand(added.length === 0 || !isRemoval, 'SECURE_SPLIT_MEMBERSHIP_CHANGE');
    validateCards(cards, added, now);
    // Nobody joins, so no key packages have to be claimed.
    if (added.length === 0) return core.execute({ op: 'remove', conversation: room, policy });
    // The digest is taken after rebasing, so the claim belongs to the same policy that the engine
    // gets.
    const change = { digest: current.digest, context: roomContext(status, room), policy };
    const keyPackages = await claimFor(core, status, 'add', change, added, now, state.attempt?.id);
    return core.execute({ op: 'add', conversation: room, policy, keyPackages });
  });
}

/** Gives somebody a role, leaves a group or closes it, as approved. */
export async function changeLifecycle(
  core: CoordinatorCore,
  room: string,
  approval: SecureGroupLifecycleApproval,
): Promise<void> {
  requireMain(core);
  if (approval.action === 'role') {
    await againstOthers(core, room, async () => {
      await prepareRoom(core, room);
      await executeApproved(core, room, approval);
    });
    return;
  }
  // Leaving and closing don't wait for prepareRoom, so executeApproved has to cope with a commit
  // that is still pending.
  await executeApproved(core, room, approval);
  // The engine has it by now. Others hear of it as soon as the relay is reached.
  await flushLocked(core).catch(() => {});
}

async function executeApproved(
  core: CoordinatorCore,
  conversation: string,
  approval: SecureGroupLifecycleApproval,
): Promise<void> {
  const { instance, device: actor } = await core.device();
  // The room is read from this status and executeAt gets the same one, so the checks and the
  // operation refer to one state.
  const state = await core.execute({ op: 'status' });
  const room = state.public.groups?.find(known => known.conversation === conversation);
  demand(room !== undefined, 'SECURE_ROOM_NOT_JOINED');
  const checkpoint = asCheckpoint(room);
  const isRole = approval.action === 'role';
  const { id, action, target, role, policy } = assertTrustedSecureGroupLifecycle(
    isRole ? rebaseSecureGroupLifecycleApproval(approval, checkpoint, actor, instance) : approval,
    checkpoint,
    actor,
    instance,
  );
  if (action === 'role') {
    const change = { id, target: target!, role: role!, policy: policy! };
    await core.executeAt(state, { op: 'update_policy', conversation, ...change });
  } else {
    // A pending commit may bring a policy under which this device can't close the room. If it
    // drops the device from the administrators while another account stays a member, closing is
    // refused. It is refused as well when the waiting commit or its next policy can't be found.
    if (action === 'close' && room.pendingCommit) {
      const waiting = await core.store.pending(core.owner, instance, false, conversation);
      const commit = waiting.find(job => job.kind === 'commit' && job.id === room.pendingCommit);
      demand(!!commit?.nextPolicy && canClose(commit.nextPolicy, actor), 'SECURE_CLOSURE_AUTHORITY_CHANGING');
    }
    await core.executeAt(state, { op: action === 'leave' ? 'request_leave' : 'close', conversation, id });
  }
}

/** Also of a room that is being left or closed. */
export async function lifecycleCheckpoint(core: CoordinatorCore, room: string): Promise<SecurePolicyCheckpoint> {
  // Unlike in changeMembers, the room needn't be active, just known.
  const state = await core.room(room);
  demand(state !== undefined, 'SECURE_ROOM_NOT_JOINED');
  return asCheckpoint(state);
}

/** How far the leaving or closing of rooms has come, by their ids. */
export async function lifecycleStatuses(core: CoordinatorCore): Promise<{ [room: string]: SecureLifecycleStatus }> {
  const rooms = await core.groups();
  // A room without a lifecycle record counts as active.
  return Object.fromEntries(
    rooms.map(({ conversation, lifecycle }) => [conversation, lifecycle ?? { state: 'active' }]),
  );
}
