/*
 * Appends one queued job to its room's log at the relay and tells how that ended. Each request
 * names the last sequence number known for the room. On a conflict the head is fetched again and
 * the request is built anew, until the relay takes it, the room's epoch has passed the job's, or
 * the repeats are used up. Refusals that the caller can act on come back as outcomes; other errors
 * are thrown.
 */
import { isRecord } from '@/basics/record-checks';
import type { QueuedOutboxJob } from '@/native/secure-engine/records';
import { statusOf } from '@/net/api/client/request-errors';
import type { ReadySecureStatus, SecureAppendRequest } from './contracts';
import { type CoordinatorCore, isSequence, type SecureMetadata } from './core';
import { demand } from './error';
import type { RoomHeads } from './room-directory';
import { appendRecoveryLocked } from './send-recovery';

/**
 * Counts repeats, not requests: with 3, up to four requests go out, and a conflict on the fourth
 * is thrown.
 */
const MOST_REPEATS = 3;

/**
 * `past`: the room has gone on to another epoch without the message. `refused`: the relay won't ever take it. `later`: it has had
 * too much of this kind from this device.
 */
export type AppendOutcome =
  | { readonly kind: 'taken'; readonly seq: number; readonly isOriginal: boolean }
  | { readonly kind: 'past' }
  | { readonly kind: 'later' }
  | { readonly kind: 'refused'; readonly status: 403 | 410 };

/** Puts a protocol message at the end of its room's log, wherever that has moved to meanwhile. */
export async function appendJob(
  core: CoordinatorCore,
  status: ReadySecureStatus,
  heads: RoomHeads,
  job: QueuedOutboxJob,
  { recovery }: SecureMetadata,
): Promise<AppendOutcome> {
  let head = await heads.of(job.conversation);
  for (let repeats = 0; ; repeats++) {
    const request = appendRequest(job, status.device.device, head.lastSeq);
    try {
      const reply = await (recovery ? appendRecoveryLocked(core, job, request) : core.relay.append(request));
      core.assertOpen();
      demand(isRecord(reply) && reply.ok === true && isSequence(reply.seq), 'SECURE_INVALID_RELAY');
      // The reply can name a place before the known end, as for a message that the log already
      // had. With `lastSeq` 20 and a reply of 14, the head stays at 20.
      head.lastSeq = Math.max(head.lastSeq, reply.seq);
      if (isSequence(reply.epoch)) head.epoch = reply.epoch;
      return { kind: 'taken', seq: reply.seq, isOriginal: reply.status === 'accepted' };
    } catch (error) {
      const refusal = statusOf(error);
      if (refusal === 403 || refusal === 410) return { kind: 'refused', status: refusal };
      if (refusal === 429) return { kind: 'later' };
      // Just 409 leads to another try. A closed coordinator or an invalid reply also lands in this
      // catch, and goes on to the caller if it carries none of these statuses.
      if (refusal !== 409) throw error;
      head = await heads.of(job.conversation, true);
      // Checked before the limit, so a room that has moved on gives `past` even on the last try.
      // With a job of epoch 4, a head at 5 ends it, while a head still at 4 repeats with the new
      // `lastSeq`.
      if (head.epoch > job.epoch) return { kind: 'past' };
      if (repeats === MOST_REPEATS) throw error;
    }
  }
}

function appendRequest(job: QueuedOutboxJob, device: string, after: number): SecureAppendRequest {
  // A commit alone carries its next policy; for other kinds it is null even if the job has one.
  // `attempt` is left out when the job has none.
  const { conversation: room, id, kind, epoch, wire: payload, metadata = null, recipients = [], attempt } = job;
  return {
    room,
    device,
    id,
    kind,
    epoch,
    after,
    payload,
    metadata,
    recipients,
    nextPolicy: (kind === 'commit' && job.nextPolicy) || null,
    ...(attempt !== undefined && { attempt }),
  };
}
