/*
 * Carries out leaving, closing and role changes in a secure group. Depending on the state that the
 * coordinator reports, a request either catches up with a change already under way or approves a
 * new one. The id of a new action is stored before the approval and forgotten after it has gone
 * through, so another attempt after a failure goes on under the same id. Callers get the group as
 * the hub lists it afterwards.
 */
import { isIdentifier } from '@/basics/record-checks';
import { hex } from '@/core/crypto/codecs';
import type { Group } from '@/model/messages/groups/group-record';
import type { SecureLifecycleStatus } from '@/native/secure-engine/records';
import { type SecureMessagingSession, secureMessagingSession } from '@/secure/protocol/chat/session';
import { secureConversationId } from '@/secure/protocol/trust/chat-context';
import { approveSecureGroupLifecycle, type SecureGroupChange } from '@/secure/protocol/trust/group-lifecycle';
import type { GroupHub } from '../hub/group-hub';
import { forgetAction, keepAction } from './kept-action';
import { listedGroup, NO_GROUP } from './server-change';

export type GroupLifecycleIntent = SecureGroupChange;

/**
 * Undefined when the coordinator reports no lifecycle: leaving and closing are then possible, a
 * role change is not.
 */
type LifecycleState = SecureLifecycleStatus['state'] | undefined;

export const lifecycleActionOperations = {
  /** For a secure group. */
  secureLifecycle(this: GroupHub, groupId: string, intent: GroupLifecycleIntent): Promise<Group | undefined> {
    return this.lifecycleActions(JSON.stringify([groupId, intent]), async () => {
      this.assertOpen();
      if (!listedGroup(this, groupId)) throw new Error(NO_GROUP);
      const room = secureConversationId({ kind: 'group', groupId });
      const session = await secureMessagingSession(this.publicKey);
      const state = (await session.coordinator.groupLifecycleStatus(room))?.state;
      this.assertOpen();
      const mayLeave = intent.action === 'leave' && state === 'closing' && (await mayLeaveClosing(this, session, room));
      assertPossible(intent, state);
      // Nothing new is approved once an end has begun: leaving while 'leaving' synchronizes and
      // reconciles, while 'left' it only reconciles. The exception is a member who may leave a
      // group that is 'closing'.
      if (state !== undefined && state !== 'active' && !mayLeave) {
        if (state === 'leaving' || state === 'closing') await session.coordinator.synchronize();
        await this.reconcileDirectory();
      } else {
        await act(this, session, room, groupId, intent);
      }
      return listedGroup(this, groupId);
    });
  },
};

/** Who can't complete the closing of a group need not wait for those who can. */
async function mayLeaveClosing(hub: GroupHub, session: SecureMessagingSession, room: string): Promise<boolean> {
  const { policy } = await session.coordinator.prepareGroupLifecycle(room);
  const { device } = await readyDevice(hub, session);
  const hasOthers = policy.members.some(({ account }) => account !== hub.publicKey);
  return hasOthers && !policy.administrators.includes(device.device);
}

/**
 * Closing a group that is 'closing' or 'closed' passes, and then only catches up. Leaving passes
 * in every state.
 */
function assertPossible({ action }: GroupLifecycleIntent, state: LifecycleState): void {
  if ((action === 'role' && state !== 'active') || (action === 'close' && state === 'left')) {
    throw new Error('Участие в защищённом общем чате уже завершено.');
  }
  if (action === 'close' && state === 'leaving') {
    throw new Error('Выход уже запрошен. Ожидаем подтверждения изменения ключей другим участником.');
  }
}

async function readyDevice(hub: GroupHub, session: SecureMessagingSession) {
  const status = await session.status();
  hub.assertOpen();
  if (!status?.ready || !status.device) throw new Error('Подтвердите защиту этого устройства.');
  return { device: status.device, instance: status.instance };
}

async function act(
  hub: GroupHub,
  session: SecureMessagingSession,
  room: string,
  groupId: string,
  intent: GroupLifecycleIntent,
): Promise<void> {
  const { coordinator } = session;
  const isRole = intent.action === 'role';
  const checkpoint = await (isRole ? coordinator.checkpoint(room) : coordinator.prepareGroupLifecycle(room));
  const { device, instance } = await readyDevice(hub, session);

  // Each target and role has its own record, so changes for two members don't meet under one key.
  // Leaving and closing have one each for a group.
  const about = isRole ? `:${intent.target}:${intent.role}` : '';
  const key = `roda.group-lifecycle.v3:${hub.publicKey}:${groupId}:${intent.action}${about}`;
  const fresh = { v: 3, id: hex(hub.random(16)), groupId, intent };
  const isSame = (stored: { readonly [member: string]: unknown }) =>
    stored.v === 3 &&
    isIdentifier(stored.id, 32) &&
    stored.groupId === groupId &&
    JSON.stringify(stored.intent) === JSON.stringify(intent);
  // This is the id of an earlier attempt if one is stored, else the fresh one.
  const { id } = await keepAction(hub, key, fresh, isSame);
  const forget = () => forgetAction(hub, key, stored => stored.id === id);

  if (isRole) {
    const { members, administrators } = checkpoint.policy;
    const devices = members.filter(({ account }) => account === intent.target);
    if (!devices.length) throw new Error('Участник уже не состоит в защищённом чате.');
    // An account may have several devices, and the role holds only when all agree: with one of two
    // an administrator, 'admin' still has to be approved. If all agree already, perhaps from an
    // attempt that was cut off, only the list is synced and the action forgotten.
    if (devices.every(one => administrators.includes(one.device) === (intent.role === 'admin'))) {
      await hub.syncGroups();
      return forget();
    }
  }
  try {
    const approval = approveSecureGroupLifecycle(groupId, id, intent, checkpoint, device, instance);
    await coordinator.groupLifecycle(room, approval);
    await hub.syncGroups();
  } finally {
    // Runs after a failure too, as the change may have got through in part. The failure then skips
    // `forget`, which keeps the id for the next attempt.
    await hub.reconcileDirectory();
  }
  // The device's own part is done, but the state becomes 'left' only after another member has
  // changed the keys; the hub's error text tells the user so.
  if (intent.action === 'leave' && listedGroup(hub, groupId)?.secureLifecycle?.state === 'leaving') {
    hub.error =
      'Выход подтверждён вашим устройством. Ожидаем изменения ключей от другого участника; новые сообщения отправлять уже нельзя.';
  }
  await forget();
}
