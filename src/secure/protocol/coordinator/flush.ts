import type { QueuedOutboxJob, SecureGenesis } from '@/native/secure-engine/records';
import { statusOf } from '@/net/api/client/request-errors';
import { type AppendOutcome, appendJob } from './append';
import type { ReadySecureStatus } from './contracts';
import { type CoordinatorCore, readMetadata, type SecureMetadata } from './core';
import { SecureConversationError } from './error';
import { closeDispositionLocked, progressLifecycleLocked, retireTerminalApplicationLocked } from './lifecycle-progress';
import { roomContext } from './room-context';
import { RoomHeads } from './room-directory';
import { syncRoomLocked } from './room-sync';
import { drainRecoveryArchiveLocked, recoverableLocked, recoverSendLocked } from './send-recovery';

const MOST_PASSES = 10;
const MOST_JOBS = 100;
const MOST_JOBS_OF_ROOM = 16;
/** Each leads to the next one, while somebody spoils a room's keys again and again. */
const MOST_OFFERS = 5;

/** One round of carrying the engine's outbox to the relay. */
type Round = {
  core: CoordinatorCore;
  status: ReadySecureStatus;
  heads: RoomHeads;
  /** Rooms whose messages stay where they are for now. */
  held: Set<string>;
  /** Single messages that do. */
  retained: Set<string>;
  /** Rooms for which the relay wouldn't take something. */
  refused: Set<string>;
  offers: number;
};

/** Carries everything that waits in the engine to the relay. A room in trouble doesn't hold up the others. */
export async function flushLocked(core: CoordinatorCore): Promise<void> {
  const refused = new Set<string>();
  try {
    await carryAll(core, refused);
  } finally {
    // Whoever asks meanwhile hears how the last round ended.
    core.refusedRooms = refused;
  }
}

async function carryAll(core: CoordinatorCore, refused: Set<string>): Promise<void> {
  const held = await drainRecoveryArchiveLocked(core);
  await core.drainArchiveLocked();
  const status = await core.device();
  const heads = new RoomHeads(core, status);
  const round: Round = { core, status, heads, held, retained: new Set(), refused, offers: 0 };
  for (let pass = 0; pass < MOST_PASSES; pass++) {
    let jobs = await pendingForFlushLocked(round);
    if (jobs.length === 0) {
      await progressLifecycleLocked(core);
      jobs = await pendingForFlushLocked(round);
      if (jobs.length === 0) return;
    }
    for (const job of jobs) {
      core.assertOpen();
      if (!held.has(job.conversation)) await deliver(round, job);
    }
  }
  if ((await pendingForFlushLocked(round)).length > 0) throw new SecureConversationError('SECURE_OUTBOX_BACKLOG');
}

async function pendingForFlushLocked({ core, status, held, retained }: Round): Promise<QueuedOutboxJob[]> {
  const { store, owner } = core;
  const isFree = (job: QueuedOutboxJob) => !held.has(job.conversation) && !retained.has(job.queueId);
  const first = (await store.pending(owner, status.instance)).filter(isFree);
  if (first.length > 0 || (held.size === 0 && retained.size === 0)) return first;
  // The head of the queue may hold nothing but messages that can't leave.
  const jobs: QueuedOutboxJob[] = [];
  for (const { conversation } of await core.groups()) {
    if (jobs.length >= MOST_JOBS) break;
    if (held.has(conversation)) continue;
    const waiting = await store.pending(owner, status.instance, false, conversation);
    jobs.push(...waiting.filter(isFree).slice(0, MOST_JOBS_OF_ROOM));
  }
  return jobs.slice(0, MOST_JOBS);
}

async function deliver(round: Round, job: QueuedOutboxJob): Promise<void> {
  const { core, status, heads } = round;
  const metadata = readMetadata(job.metadata);
  if (core.isDeferred && metadata.recovery) {
    // The app itself sends what it has written anew.
    round.retained.add(job.queueId);
    return;
  }
  if (metadata.instead !== undefined && ++round.offers > MOST_OFFERS) {
    round.held.add(job.conversation);
    return;
  }
  if (job.kind === 'welcome' && metadata.genesis && !(await createRoom(round, job, metadata.genesis))) return;
  if (isClosing(job, metadata) && !(await mayAnnounceClose(round, job, metadata))) return;

  const outcome = await appendJob(core, status, heads, job, metadata);
  if (outcome.kind === 'taken') await settle(round, job, metadata, outcome);
  else if (outcome.kind === 'past') await catchUp(round, job, metadata);
  else if (outcome.kind === 'later') round.held.add(job.conversation);
  else if (outcome.status === 410 && (await isWithdrawn(round, job, metadata))) {
    await acknowledge(core, job, 'retired');
    core.deliveryBlocks.delete(job.conversation);
  } else if (!(await retireTerminalApplicationLocked(core, status, job, metadata.lifecycle))) {
    round.held.add(job.conversation);
    round.refused.add(job.conversation);
  }
}

function isClosing({ kind }: QueuedOutboxJob, { lifecycle }: SecureMetadata): boolean {
  return kind === 'application' && lifecycle?.action === 'close';
}

async function createRoom({ core, status, heads, held, refused }: Round, job: QueuedOutboxJob, genesis: SecureGenesis) {
  const { conversation: room, id, queueId } = job;
  try {
    await core.relay.create(genesis);
  } catch (error) {
    core.assertOpen();
    const refusal = statusOf(error);
    if (refusal !== 403 && refusal !== 409 && refusal !== 410) throw error;
    const isExpired = refusal === 410;
    core.deliveryBlocks.set(
      room,
      isExpired ? 'SECURE_UNPUBLISHED_INVITATION_EXPIRED' : 'SECURE_GENESIS_REVIEW_REQUIRED',
    );
    if (isExpired && !core.isDeferred) {
      const failure = { room, id, queueId, device: status.device.device, reason: 'unpublished-expired' } as const;
      await core.archive.failed?.(failure).catch(() => core.assertOpen());
    }
    held.add(room);
    refused.add(room);
    return false;
  }
  core.assertOpen();
  await heads.of(room, true);
  return true;
}

async function mayAnnounceClose({ core, heads, retained }: Round, job: QueuedOutboxJob, { lifecycle }: SecureMetadata) {
  let disposition = await closeDispositionLocked(core, job, lifecycle!);
  if (disposition === 'current') {
    await syncRoomLocked(core, job.conversation);
    await heads.of(job.conversation, true);
    disposition = await closeDispositionLocked(core, job, lifecycle!);
  }
  if (disposition === 'cancel') await acknowledge(core, job);
  else if (disposition === 'retain') retained.add(job.queueId);
  return disposition === 'current';
}

async function settle(
  round: Round,
  job: QueuedOutboxJob,
  metadata: SecureMetadata,
  { seq, isOriginal }: Extract<AppendOutcome, { kind: 'taken' }>,
): Promise<void> {
  const { core } = round;
  const { conversation, id, logicalId = id, kind } = job;
  if (kind === 'commit') await core.execute({ op: 'ack_commit', conversation, id });
  if (isClosing(job, metadata)) {
    await syncRoomLocked(core, conversation);
    await core.execute({ op: 'ack_close', conversation, id, seq });
  } else if (kind === 'application' && !metadata.lifecycle) {
    await core.archive.published?.(logicalId, conversation, seq);
  }
  await acknowledge(core, job, isOriginal ? 'accepted-original' : 'published');
  // The fence of a new room is known from now on.
  if (metadata.genesis) round.status = await core.device();
  core.deliveryBlocks.delete(conversation);
}

/** The owner has taken the message back, and the relay has it no more. */
async function isWithdrawn({ core, status }: Round, job: QueuedOutboxJob, { lifecycle }: SecureMetadata) {
  const { conversation, id, logicalId = id, kind } = job;
  if (kind !== 'application' || lifecycle || core.isDeferred || !core.archive.personalWithdrawal) return false;
  const context = roomContext(status, conversation);
  if (context.kind !== 'peer') return false;
  const peer = context.accounts.find(account => account !== core.owner)!;
  const isTakenBack = await core.archive.personalWithdrawal(peer, logicalId);
  core.assertOpen();
  return isTakenBack;
}

/** The room has begun another epoch before the message got there. */
async function catchUp(round: Round, job: QueuedOutboxJob, { lifecycle, instead }: SecureMetadata): Promise<void> {
  const { core, status, held, retained } = round;
  const { conversation, id, kind } = job;
  if (kind === 'commit') {
    await core.execute({ op: 'discard_commit', conversation, id });
    if (instead === undefined) {
      core.discardedUpdates.add(conversation);
      core.updateCounts.delete(conversation);
    }
    await acknowledge(core, job);
    await syncRoomLocked(core, conversation);
  } else if (lifecycle) {
    await acknowledge(core, job);
    await syncRoomLocked(core, conversation);
    await core.execute({ op: 'refresh_lifecycle', conversation });
  } else if (core.isDeferred && kind === 'application') {
    // Only the app itself can write it anew. What is shared from another one needn't wait for that.
    retained.add(job.queueId);
  } else if (!(await retireTerminalApplicationLocked(core, status, job, lifecycle)) && !(await sendAnew(core, job))) {
    // Where this device has a commit to offer, the message can follow it in the next pass.
    if (!(await core.room(conversation))?.pendingCommit) held.add(conversation);
  }
}

/** An invitation has changed by itself when the room's news came in. A message is written anew for the same members. */
async function sendAnew(core: CoordinatorCore, { queueId, conversation, kind, epoch }: QueuedOutboxJob) {
  const { instance } = await core.device();
  if (kind === 'welcome') {
    const waiting = await core.store.pending(core.owner, instance, false, conversation);
    const isRenewed = !waiting.some(job => job.queueId === queueId && job.epoch <= epoch);
    if (isRenewed) core.deliveryBlocks.delete(conversation);
    return isRenewed;
  }
  if (!core.store.recoverable) return false;
  const entry = (await recoverableLocked(core, conversation)).find(({ job }) => job.queueId === queueId);
  return entry !== undefined && recoverSendLocked(core, entry);
}

async function acknowledge(
  core: CoordinatorCore,
  { queueId }: QueuedOutboxJob,
  disposition: 'published' | 'accepted-original' | 'retired' = 'published',
): Promise<void> {
  const { instance } = await core.device();
  await core.store.acknowledge(core.owner, instance, queueId, false, disposition);
}
