import { bytesToHex } from '@noble/ciphers/utils.js';
import { forgetCommits } from './commits';
import { ownMember, randomId, signed } from './devices';
import { foundRoom } from './founding';
import { queueMessage, writeContent } from './messages';
import { isSamePolicy } from './policies';
import { type OutgoingMessage, outbox, recoveryArchive } from './queues';
import type {
  QueuedOutboxJob,
  SecureCancellation,
  SecureGenesis,
  SecureInvitationReplacement,
  SecureOperation,
  SecureRecoverableSend,
  SecureRecoveryGuard,
  SecureRecoveryReceipt,
} from './records';
import { activeRoom, bytesOf, checkpointOf, keepRoom, queueJob, type Room, roomOf, wireDigest } from './rooms';
import { cancellationBytes, genesisBytes, replacementBytes } from './signed-bytes';
import type { Draft } from './state';

type Recovery<Op extends SecureOperation['op']> = Extract<SecureOperation, { op: Op }>;

/** Messages and invitations that the relay won't take as they are, and commits that wait for its answer. */
export async function recoverable(draft: Draft, conversation: string | null): Promise<SecureRecoverableSend[]> {
  const epochs = new Map<string, number>();
  for (const { room } of draft.status.fences) epochs.set(room, (await roomOf(draft, room)).epoch);
  const waiting = (await outbox.list(draft, conversation)).filter(({ job, originalSend }) => {
    const isPast = job.epoch < (epochs.get(job.conversation) ?? 0);
    if (job.kind === 'application') return isPast && originalSend !== undefined;
    return job.kind === 'commit' || isPast || genesisOf(job) !== undefined;
  });
  return Promise.all(
    waiting.map(async message => ({ ...message, wireDigest: await wireDigest(draft, bytesOf(message.job.wire)) })),
  );
}

function genesisOf({ metadata }: QueuedOutboxJob): SecureGenesis | undefined {
  return metadata && JSON.parse(new TextDecoder().decode(bytesOf(metadata))).genesis;
}

/** The message that a recovery is about, if it still waits and the room is as it was when the recovery was decided on. */
async function guardedMessage(
  draft: Draft,
  room: Room,
  { oldWireId, oldWireDigest }: { oldWireId: string; oldWireDigest: string },
  guard: SecureRecoveryGuard,
): Promise<OutgoingMessage> {
  const message = await outbox.get(draft, guard.oldQueueId);
  if (
    !message ||
    message.job.conversation !== room.conversation ||
    message.job.kind !== guard.kind ||
    message.job.id !== oldWireId ||
    guard.oldWireDigest !== oldWireDigest ||
    (await wireDigest(draft, bytesOf(message.job.wire))) !== oldWireDigest ||
    guard.epoch !== room.epoch ||
    guard.policyDigest !== room.policyDigest
  ) {
    throw new Error('SECURE_RECOVERY_CHANGED');
  }
  return message;
}

/** Writes a message anew that has missed its epoch: for the same members, or for those that the owner has approved. */
export async function recoverSend(
  draft: Draft,
  operation: Recovery<'recover_send'>,
  guard: SecureRecoveryGuard,
): Promise<void> {
  const { conversation, id, payload, notify, oldWireId, oldWireDigest } = operation;
  const room = await activeRoom(draft, conversation);
  const message = await guardedMessage(draft, room, operation, guard);
  const isSameAudience = message.originalCheckpoint?.policyDigest === room.policyDigest;
  const isApproved = guard.approvedPolicy !== undefined && isSamePolicy(guard.approvedPolicy, room.policy);
  if ((message.job.logicalId ?? message.job.id) !== id || !(isSameAudience || isApproved)) {
    throw new Error('SECURE_RECOVERY_CHANGED');
  }
  const wire = await writeContent(draft, room, { kind: 'recovered', id, payload: bytesOf(payload) });
  const recovery = { kind: 'application', conversation, logicalId: id, oldWireId, oldWireDigest };
  const job = await queueJob(
    draft,
    room,
    {
      id: randomId(draft),
      logicalId: id,
      kind: 'application',
      wire,
      recipients: [],
      metadata: { recovery, ...(notify && { notify }) },
    },
    { originalSend: { op: 'send', conversation, id, payload, notify }, originalCheckpoint: checkpointOf(room) },
    guard.oldQueueId,
  );
  await archive(draft, room, message, guard.operation, await successor(draft, job));
}

async function successor(
  draft: Draft,
  { queueId, id, wire }: QueuedOutboxJob,
): Promise<Partial<SecureRecoveryReceipt>> {
  const newWireDigest = await wireDigest(draft, bytesOf(wire));
  return { disposition: 'superseded', newQueueId: queueId, newWireId: id, newWireDigest };
}

/** Keeps a record of a message that won't be sent as it was. */
async function archive(
  draft: Draft,
  { epoch, policyDigest }: Pick<Room, 'epoch' | 'policyDigest'>,
  { job, originalSend }: OutgoingMessage,
  operation: string,
  outcome: Partial<SecureRecoveryReceipt>,
): Promise<void> {
  const { queueId, ...wire } = job;
  const receipt: SecureRecoveryReceipt = {
    v: 3,
    owner: draft.owner,
    instance: draft.status.instance,
    operation,
    kind: job.kind,
    room: job.conversation,
    device: ownMember(draft).device,
    oldQueueId: queueId,
    oldWireId: job.id,
    oldWireDigest: await wireDigest(draft, bytesOf(job.wire)),
    oldEpoch: job.epoch,
    epoch,
    policyDigest,
    disposition: 'retired',
    ...(job.kind === 'application' && { logicalId: job.logicalId ?? job.id }),
    ...outcome,
  };
  const record = { v: 3, id: operation, receipt, wire, ...(originalSend && { originalSend }) } as const;
  await recoveryArchive.add(draft, operation, job.conversation, record);
}

/** Asks the relay to refuse the message from now on. Only its answer ends it here. */
export async function cancelSend(
  draft: Draft,
  operation: Recovery<'cancel_send'>,
  guard: SecureRecoveryGuard,
): Promise<SecureCancellation> {
  const { conversation, id, kind, oldWireId, oldWireDigest } = operation;
  await guardedMessage(draft, await roomOf(draft, conversation), operation, guard);
  const { account, device } = ownMember(draft);
  const cancellation = { v: 3, conversation, account, device, id, kind, oldWireId, oldWireDigest } as const;
  return signed(draft, cancellation, cancellationBytes);
}

/** The relay has agreed to the cancellation. */
export async function endCancelled(
  draft: Draft,
  { operation, oldQueueId, oldWireDigest }: { operation: string; oldQueueId: string; oldWireDigest: string },
): Promise<void> {
  const message = await outbox.get(draft, oldQueueId);
  if (!message || (await wireDigest(draft, bytesOf(message.job.wire))) !== oldWireDigest) return;
  await outbox.drop(draft, oldQueueId);
  await archive(draft, await roomOf(draft, message.job.conversation), message, operation, {});
}

/** Asks the relay for leave to replace an invitation that never got there. */
export async function prepareReplacement(
  draft: Draft,
  operation: Recovery<'prepare_replace_unpublished'>,
  guard: SecureRecoveryGuard,
): Promise<SecureInvitationReplacement> {
  const { conversation, id, oldWireId, oldWireDigest } = operation;
  const room = await roomOf(draft, conversation);
  if (room.replacement?.id === id) return room.replacement;
  const { job } = await guardedMessage(draft, room, operation, guard);
  const oldGenesis = genesisOf(job);
  if (!oldGenesis) throw new Error('SECURE_RECOVERY_CHANGED');
  const { account, device } = ownMember(draft);
  const oldAnchor = bytesToHex(draft.tools.sha512(genesisBytes(oldGenesis)));
  const generation = (room.attempt?.generation ?? 0) + 1;
  const unsigned = {
    v: 3,
    conversation,
    account,
    device,
    id,
    oldAnchor,
    oldWireId,
    oldWireDigest,
    attempt: { generation, id: randomId(draft), replaces: oldAnchor },
    policyDigest: room.policyDigest,
  } as const;
  const replacement = await signed(draft, unsigned, replacementBytes);
  keepRoom(draft, { ...room, replacement });
  return replacement;
}

/** Founds the room anew. What was written for it meanwhile has never left, and is written anew with it. */
export async function replaceUnpublished(
  draft: Draft,
  operation: Recovery<'replace_unpublished'>,
  guard: SecureRecoveryGuard,
): Promise<string> {
  const { conversation, attempt, policy, keyPackages } = operation;
  const room = await roomOf(draft, conversation);
  const message = await guardedMessage(draft, room, operation, guard);
  const { replacement } = room;
  const { trust, grant } = guard;
  if (
    !replacement ||
    !trust ||
    replacement.attempt.id !== attempt.id ||
    grant?.attempt.id !== attempt.id ||
    trust.previousAnchorDigest !== replacement.oldAnchor
  ) {
    throw new Error('SECURE_RECOVERY_CHANGED');
  }
  await forgetCommits(draft, room);
  const founding = { context: room.context, policy, keyPackages, attempt };
  const founded = await foundRoom(draft, founding, trust, guard.oldQueueId);
  for (const { job, originalSend } of await outbox.list(draft, conversation, '', Number.POSITIVE_INFINITY)) {
    if (job.queueId === founded.job.queueId) continue;
    if (originalSend) await queueMessage(draft, founded.room, originalSend, job.queueId);
    else await outbox.drop(draft, job.queueId);
  }
  await archive(draft, founded.room, message, guard.operation, {
    ...(await successor(draft, founded.job)),
    previousAnchor: replacement.oldAnchor,
    newAnchor: trust.anchorDigest,
    attempt,
  });
  return founded.genesis;
}
