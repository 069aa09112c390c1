/*
 * Brings stuck messages forward: they are listed from the store, an application message is written
 * anew by the engine under a guard, its new wire goes to the relay, and the records of recoveries
 * go to the archive. Before a message is rewritten it is looked up again, because the entry in the
 * caller's hands may have been settled meanwhile. Rewriting and archiving share
 * `core.deliveryBlocks`: the one lifts a room's block, the other sets it when a record couldn't be
 * kept.
 */
import { isHex, isRecord } from '@/basics/record-checks';
import { isSameMember } from '@/native/secure-engine/policies';
import type {
  QueuedOutboxJob,
  SecureOriginalSend,
  SecurePolicy,
  SecureRecoverableSend,
  SecureRecoveryGuard,
  SecureRoomState,
} from '@/native/secure-engine/records';
import type { SecureMessagingStatus } from '@/native/secure-messaging';
import type { SecureAppendRequest } from './contracts';
import { asCheckpoint, type CoordinatorCore, isSequence, readMetadata } from './core';
import { demand, SecureConversationError } from './error';
import { nextClaimId } from './key-packages';
import { assertSecureSendRecovery, type SecureRecoverySource, type SecureSendRecoveryApproval } from './send-approval';

const MOST_RECORDS = 100;

/** Protocol messages that have missed their chance, and invitations and commits that wait for the relay. */
export async function recoverableLocked(core: CoordinatorCore, room?: string): Promise<SecureRecoverableSend[]> {
  const { instance } = await core.device();
  // Throws, where `recoverSendLocked` answers false, so that a list that can't be had isn't taken
  // for an empty one.
  if (core.isDeferred || !core.store.recoverable) throw openMainForRecovery();
  const entries = await core.store.recoverable(core.owner, instance, room);
  // A list of 100 passes; one of 101 fails as a whole and isn't cut.
  demand(Array.isArray(entries) && entries.length <= MOST_RECORDS, 'SECURE_INVALID_RECOVERY');
  return entries;
}

/** The entry as the engine has it now; nothing once it is settled. */
export async function findRecoverable(
  core: CoordinatorCore,
  { job, wireDigest }: SecureRecoverableSend,
): Promise<SecureRecoverableSend | undefined> {
  const entries = await recoverableLocked(core, job.conversation);
  // Both have to match. The same queue id with another wire digest counts as settled.
  return entries.find(entry => entry.job.queueId === job.queueId && entry.wireDigest === wireDigest);
}

export function recoverySource({ job, wireDigest }: SecureRecoverableSend, device: string): SecureRecoverySource {
  // A job without a `logicalId` was never renamed, so its wire id serves as both.
  const { conversation: room, queueId, id: wireId, logicalId = wireId } = job;
  return { room, queueId, wireId, wireDigest, logicalId, device };
}

/** What a recovery is decided on. The engine refuses it once anything of that has changed. */
export function recoveryGuard(
  { job, wireDigest }: SecureRecoverableSend,
  operation: string,
  { epoch, policyDigest }: SecureRoomState,
): SecureRecoveryGuard {
  return { v: 3, kind: job.kind, operation, oldQueueId: job.queueId, oldWireDigest: wireDigest, epoch, policyDigest };
}

export function roomApprovalDigest({ fences }: SecureMessagingStatus, { conversation }: SecureRoomState): string {
  // A room without a fence gives undefined here, which the next line refuses.
  const anchor = fences.find(fence => fence.room === conversation)?.anchorDigest;
  demand(isHex(anchor, 128), 'SECURE_INVALID_RECOVERY');
  return anchor;
}

/**
 * Writes a message anew that has missed its epoch. Without an approval only when nobody would get it for whom it wasn't written.
 * False when there is nothing to do, or nothing that may be done.
 */
export async function recoverSendLocked(
  core: CoordinatorCore,
  entry: SecureRecoverableSend,
  approval?: SecureSendRecoveryApproval,
  fallback?: SecureOriginalSend,
): Promise<boolean> {
  if (core.isDeferred || !core.relay.recoverApplication) return false;
  // From here on the fresh entry counts, not the one passed in.
  const current = await findRecoverable(core, entry);
  const room = current && (await core.room(current.job.conversation));
  // A pending commit may still move the epoch, and the guard below names the present one.
  if (!current || !room?.active || room.pendingCommit) return false;
  // The caller's `fallback` is used only when the engine's entry has no original of its own.
  const { job, wireDigest, originalCheckpoint, originalSend = fallback } = current;
  if (job.kind !== 'application' || readMetadata(job.metadata).lifecycle || !originalSend) return false;

  const status = await core.device();
  const { epoch, policyDigest, policy } = room;
  if (approval) {
    const source = recoverySource(current, status.device.device);
    // Throws when the approval doesn't fit the fresh entry and room, so an outdated consent is
    // never treated like a missing one.
    assertSecureSendRecovery(approval, source, asCheckpoint(room), status.instance, 'send');
  } else if (!originalCheckpoint || hasNewcomers(policy, originalCheckpoint.policy)) return false;

  // One id names the attempt in the guard and in the operation.
  const recoveryAttempt = await nextClaimId(core, roomApprovalDigest(status, room));
  const guard = recoveryGuard(current, recoveryAttempt, room);
  const { payload, notify } = originalSend;
  // Runs on the `status` read above, which the approval was checked against, and not on a newer
  // one.
  await core.executeAt(
    status,
    {
      op: 'recover_send',
      conversation: job.conversation,
      id: job.logicalId ?? job.id,
      payload,
      notify,
      expectedEpoch: epoch,
      expectedPolicyDigest: policyDigest,
      recoveryAttempt,
      oldWireId: job.id,
      oldWireDigest: wireDigest,
    },
    { guard: { ...guard, approvedPolicy: policy } },
  );
  core.deliveryBlocks.delete(job.conversation);
  return true;
}

/**
 * Only additions count: members A against A and B before give false, A and C against A and B give
 * true.
 */
function hasNewcomers({ members }: SecurePolicy, before: SecurePolicy): boolean {
  return !members.every(member => before.members.some(known => isSameMember(known, member)));
}

/** Appends a message that was written anew, unless the relay has its first wire after all. */
export async function appendRecoveryLocked(
  core: CoordinatorCore,
  { conversation, id, logicalId = id, metadata }: QueuedOutboxJob,
  request: SecureAppendRequest,
): Promise<unknown> {
  if (core.isDeferred || !core.relay.recoverApplication) throw openMainForRecovery();
  const reply = await core.relay.recoverApplication(request);
  // The core may have been closed while the relay was answering.
  core.assertOpen();
  const { recovery } = readMetadata(metadata);
  // With 'accepted' the relay kept the first wire, so the reply has to name the old wire id; with
  // 'recovered' it took the new one and has to name this job's id. The message id is the logical
  // one in both cases.
  demand(
    isRecord(reply) &&
      reply.ok === true &&
      reply.room === conversation &&
      reply.id === logicalId &&
      isSequence(reply.seq) &&
      ((reply.status === 'accepted' && reply.wireId === recovery?.oldWireId) ||
        (reply.status === 'recovered' && reply.wireId === id)),
    'SECURE_INVALID_RECOVERY',
  );
  return reply;
}

/** Hands on what the engine tells of recoveries. Gives the rooms whose records could not be kept. */
export async function drainRecoveryArchiveLocked(core: CoordinatorCore): Promise<Set<string>> {
  const failed = new Set<string>();
  const { store, owner, archive } = core;
  if (core.isDeferred || !store.recoveryArchive) return failed;
  const { instance } = await core.device();
  const records = await store.recoveryArchive(owner, instance);
  demand(Array.isArray(records) && records.length <= MOST_RECORDS, 'SECURE_INVALID_RECOVERY');
  // Each record is tried by itself, so a failure in one room doesn't hold up the records after it.
  for (const record of records) {
    try {
      if (!archive.recovery) throw new SecureConversationError('SECURE_RECOVERY_ARCHIVE_REQUIRED');
      await archive.recovery(record);
      core.assertOpen();
      // Acknowledged only after the archive has taken it. If the app stops in between, the record
      // can come again, so the archive has to bear seeing it twice.
      await store.acknowledgeRecoveryArchive(owner, instance, record.id);
    } catch {
      // A closed core ends the loop by throwing. Any other failure is put down to the record's
      // room, and the record stays unacknowledged.
      core.assertOpen();
      failed.add(record.receipt.room);
      core.deliveryBlocks.set(record.receipt.room, 'SECURE_RECOVERY_ARCHIVE_REQUIRED');
    }
  }
  return failed;
}

export function openMainForRecovery(): SecureConversationError {
  return new SecureConversationError('SECURE_OPEN_MAIN_FOR_RECOVERY');
}
