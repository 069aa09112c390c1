/*
 * Withdraws a queued message in three steps: the engine issues a cancellation, the relay rules on
 * it, and the local queue is settled by that ruling. Before the first step the entry is looked up
 * again and the approval is checked against its present source and room. The relay may answer that
 * it already has the message, and then the job is acknowledged as sent. It runs as one operation
 * of the coordinator's queue, and so calls `flushLocked` directly.
 */
import { isRecord } from '@/basics/record-checks';
import type { SecureRecoverableSend } from '@/native/secure-engine/records';
import { asCheckpoint, type CoordinatorCore, isSequence, readMetadata } from './core';
import { demand } from './error';
import { flushLocked } from './flush';
import { nextClaimId } from './key-packages';
import type { SecureSendRecoveryApproval } from './send-approval';
import { assertSecureSendRecovery } from './send-approval';
import {
  findRecoverable,
  openMainForRecovery,
  recoveryGuard,
  recoverySource,
  roomApprovalDigest,
} from './send-recovery';

/** Gives a waiting message up. The relay refuses it from then on, unless it has it already: then it counts as sent. */
export async function cancelSend(
  core: CoordinatorCore,
  entry: SecureRecoverableSend,
  approval: SecureSendRecoveryApproval,
): Promise<void> {
  const { relay, store, owner } = core;
  // A coordinator that only sends, or a relay without cancellation, can't do this.
  if (core.isDeferred || !relay.cancelApplication) throw openMainForRecovery();
  const status = await core.device();
  const current = await findRecoverable(core, entry);
  const room = current && (await core.room(current.job.conversation));
  // The entry may have been settled since the caller saw it; then there is nothing left to cancel.
  demand(current !== undefined && room !== undefined, 'SECURE_RECOVERY_ALREADY_SETTLED');
  const { job, wireDigest } = current;
  // The logical id names the message, the wire id the packet of this try. With `logicalId` a and
  // `id` b, the relay must answer for both a and b; without a logical id both are b.
  const { conversation, id: wireId, logicalId: id = wireId, kind, queueId } = job;
  const source = recoverySource(current, status.device.device);
  assertSecureSendRecovery(approval, source, asCheckpoint(room), status.instance, 'cancel');
  // A welcome whose metadata holds a genesis belongs to the founding of a room, and has its own
  // way of being replaced.
  const isFounding = kind === 'welcome' && readMetadata(job.metadata).genesis !== undefined;
  demand(!isFounding, 'SECURE_USE_INVITATION_REPLACEMENT');

  const operation = await nextClaimId(core, roomApprovalDigest(status, room));
  // The status is read anew, as awaits lie between it and the first reading. The guard ties the
  // step to this entry, operation and room.
  const { cancellation } = await core.executeAt(
    await core.device(),
    { op: 'cancel_send', conversation, id, kind, oldWireId: wireId, oldWireDigest: wireDigest },
    { guard: recoveryGuard(current, operation, room) },
  );
  const reply = await relay.cancelApplication(cancellation!);
  core.assertOpen();
  // Nothing local is settled before the reply matches room, message and packet. An accepted one
  // also needs a valid sequence number, which the archive gets below.
  demand(
    isRecord(reply) &&
      reply.ok === true &&
      reply.room === conversation &&
      reply.id === id &&
      reply.wireId === wireId &&
      (reply.status === 'cancelled' || (reply.status === 'accepted' && isSequence(reply.seq))),
    'SECURE_INVALID_RECOVERY',
  );
  if (reply.status === 'accepted') {
    if (kind === 'commit') await core.execute({ op: 'ack_commit', conversation, id: wireId });
    // The archive learns of it before the job is acknowledged: if it fails, the job is still in
    // the queue.
    if (kind === 'application') await core.archive.published?.(id, conversation, reply.seq as number);
    core.assertOpen();
    await store.acknowledge(owner, status.instance, queueId);
  } else {
    if (kind === 'commit') await core.execute({ op: 'discard_commit', conversation, id: wireId });
    // Read after the commit is discarded, so that `cancelRecovery` gets the instance and revision
    // as they are then.
    const { instance, revision } = await core.device();
    await store.cancelRecovery(owner, instance, revision, {
      operation,
      oldQueueId: queueId,
      oldWireDigest: wireDigest,
    });
  }
  // With this message settled, the room is no longer marked as blocked, and the flush takes up
  // what is still queued.
  core.deliveryBlocks.delete(conversation);
  await flushLocked(core);
}
