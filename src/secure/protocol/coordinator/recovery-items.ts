/*
 * Describes messages that need a decision, each together with the present state of its room.
 * recoveryItems lists them and can flush first, while reviewRecovery brings one message up to date
 * with the relay and then looks it up again. Both build their result from the same itemOf.
 */
import type {
  SecureInvitationReplacement,
  SecurePolicyCheckpoint,
  SecureRecoverableSend,
  SecureRoomState,
} from '@/native/secure-engine/records';
import { asCheckpoint, type CoordinatorCore } from './core';
import { demand } from './error';
import { flushLocked } from './flush';
import { syncRoomLocked } from './room-sync';
import { findRecoverable, recoverableLocked } from './send-recovery';

/** A message that has missed its chance, for people to decide about. */
export type SecureRecoveryItem = {
  /** The own one. */
  device: string;
  source: SecureRecoverableSend;
  /** Who would get it now. */
  checkpoint: SecurePolicyCheckpoint;
  /**
   * False also while a commit of the room is pending, even if the room itself is active.
   */
  active: boolean;
  /** Why the room takes no new work. */
  reason?: string;
  /**
   * Filled in by recoveryItems, not by reviewRecovery.
   */
  replacement?: SecureInvitationReplacement;
};

export async function recoveryItems(
  core: CoordinatorCore,
  flushFirst: boolean,
  only?: string,
): Promise<SecureRecoveryItem[]> {
  if (flushFirst) await flushLocked(core);
  const { device } = await core.device();
  const entries = await recoverableLocked(core, only);
  const rooms = await core.groups();
  return entries.flatMap(entry => {
    const room = rooms.find(({ conversation }) => conversation === entry.job.conversation);
    // A message whose room is no longer among the groups is left out, as there is no checkpoint to
    // show for it.
    if (!room) return [];
    const { replacement } = room;
    return [{ ...itemOf(core, device.device, entry, room), ...(replacement && { replacement }) }];
  });
}

/** How the message stands after an exchange with the relay. */
export async function reviewRecovery(core: CoordinatorCore, entry: SecureRecoverableSend): Promise<SecureRecoveryItem> {
  const { conversation } = entry.job;
  await flushLocked(core);
  // While a commit is still pending after the flush, the room isn't synced, and the item shows it
  // as inactive.
  if (!(await core.room(conversation))?.pendingCommit) await syncRoomLocked(core, conversation);
  // The exchange may have settled the message meanwhile, so the entry passed in can't be relied on
  // any more.
  const current = await findRecoverable(core, entry);
  demand(current !== undefined, 'SECURE_RECOVERY_ALREADY_SETTLED');
  const room = await core.room(conversation);
  demand(room !== undefined, 'SECURE_ROOM_NOT_JOINED');
  return itemOf(core, (await core.device()).device.device, current, room);
}

function itemOf(
  { deliveryBlocks }: CoordinatorCore,
  device: string,
  source: SecureRecoverableSend,
  room: SecureRoomState,
): SecureRecoveryItem {
  const reason = deliveryBlocks.get(room.conversation);
  return {
    device,
    source,
    checkpoint: asCheckpoint(room),
    active: room.active && !room.pendingCommit,
    ...(reason !== undefined && { reason }),
  };
}
