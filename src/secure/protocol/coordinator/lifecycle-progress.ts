import { isIntegerWithin } from '@/basics/record-checks';
import type {
  QueuedOutboxJob,
  SecureLifecycleReceipt,
  SecureMember,
  SecurePolicy,
  SecureRoomState,
} from '@/native/secure-engine/records';
import type { ReadySecureStatus } from './contracts';
import type { CoordinatorCore } from './core';
import { demand } from './error';
import { syncRoomLocked } from './room-sync';

/** Administrators close a room, and whoever is alone in it with their own devices. */
export function canClose({ administrators, members }: SecurePolicy, { account, device }: SecureMember): boolean {
  return administrators.includes(device) || members.every(member => member.account === account);
}

/** Moves on what others have asked for in groups, and what this device has asked for: once in each state of a room. */
export async function progressLifecycleLocked(core: CoordinatorCore): Promise<void> {
  if (core.isDeferred) return;
  const { device, fences, revision } = await core.device();
  const isGroup = (room: string) => fences.some(fence => fence.room === room && fence.contextKey.startsWith('g:'));
  const isResumed = core.resumeLifecycle;
  core.resumeLifecycle = false;
  const present = `${revision} ${core.deliveryBlocks.size}`;
  if (core.progressedLifecycles === present || !fences.some(fence => isGroup(fence.room))) return;
  for (const room of await core.groups()) {
    const { conversation, pendingCommit, active, policy } = room;
    if (core.deliveryBlocks.has(conversation) || !isGroup(conversation) || pendingCommit) continue;
    const state = room.lifecycle?.state ?? 'active';
    const mark = lifecycleMark(room);
    const known = core.lifecycleEpochs.get(conversation);
    if (state === 'closing' && !canClose(policy, device)) {
      core.lifecycleEpochs.set(conversation, mark);
    } else if ((state === 'leaving' || state === 'closing') && known !== mark) {
      await core.execute({ op: 'refresh_lifecycle', conversation });
      core.lifecycleEpochs.set(conversation, mark);
    } else if (active && (known === undefined || isResumed)) {
      await core.execute({ op: 'commit_leave', conversation });
      core.lifecycleEpochs.set(conversation, mark);
    }
  }
  core.progressedLifecycles = present;
}

function lifecycleMark({ epoch, lifecycle }: SecureRoomState): string {
  return [epoch, lifecycle?.state ?? 'active', lifecycle?.operationId ?? ''].join(':');
}

/** Whether the announcement that a room is closed may still leave, must not any more, or waits for the right to. */
export async function closeDispositionLocked(
  core: CoordinatorCore,
  job: QueuedOutboxJob,
  receipt: SecureLifecycleReceipt,
): Promise<'current' | 'cancel' | 'retain'> {
  const { device } = await core.device();
  const room = await core.room(job.conversation);
  demand(
    room !== undefined &&
      receipt.actor === core.owner &&
      receipt.device === device.device &&
      receipt.id === job.id &&
      receipt.policy === null &&
      isIntegerWithin(receipt.previous?.epoch, 1) &&
      receipt.previous.epoch === job.epoch,
    'SECURE_INVALID_LIFECYCLE',
  );
  const { state, operationId } = room.lifecycle ?? { state: 'active' };
  const isOther = operationId !== job.id;
  if (state === 'left' || (state === 'closed' && isOther)) return 'cancel';
  if (room.epoch <= job.epoch || canClose(room.policy, device)) return 'current';
  if (state === 'leaving' && isOther) return 'cancel';
  return state === 'closing' ? 'retain' : 'current';
}

/**
 * The relay has refused a message for good. In a room that has ended, the message is noted as undelivered and given up: true.
 * Otherwise it stays, and the room takes no new work.
 */
export async function retireTerminalApplicationLocked(
  core: CoordinatorCore,
  { device, instance }: ReadySecureStatus,
  { conversation: room, id, logicalId, queueId, kind }: QueuedOutboxJob,
  lifecycle: SecureLifecycleReceipt | undefined,
): Promise<boolean> {
  core.deliveryBlocks.set(room, 'SECURE_DELIVERY_NOT_CONFIRMED');
  try {
    await syncRoomLocked(core, room);
  } catch {
    core.assertOpen();
    return false;
  }
  const state = (await core.room(room))?.lifecycle?.state;
  if ((state !== 'left' && state !== 'closed') || core.isDeferred) return false;
  if (kind !== 'application' || lifecycle) {
    // Nobody misses a change of a room that has ended, but it would wait for ever.
    await core.store.acknowledge(core.owner, instance, queueId, false, 'retired');
    core.deliveryBlocks.delete(room);
    return true;
  }
  if (!core.archive.failed) return false;
  await core.drainArchiveLocked();
  const reason = state === 'left' ? 'removed' : 'closed';
  try {
    await core.archive.failed({ room, id: logicalId ?? id, queueId, device: device.device, reason });
  } catch {
    core.assertOpen();
    core.deliveryBlocks.set(room, 'SECURE_FAILURE_ARCHIVE_REQUIRED');
    return false;
  }
  core.assertOpen();
  await core.store.acknowledge(core.owner, instance, queueId, false, 'retired');
  return true;
}
