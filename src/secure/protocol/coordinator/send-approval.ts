/*
 * Binds the owner's consent to one waiting message, one set of recipients and one decision. Giving
 * it parses the input and issues an object through the module's registry; checking it asks that
 * registry about the object and computes the digest again, once from the approval and once from
 * what is asked now. Any difference between the three digests ends in the same error as an
 * approval that was never issued.
 */
import { sha512 } from '@noble/hashes/sha2.js';
import { isExactRecord, isIdentifier } from '@/basics/record-checks';
import { hex } from '@/core/crypto/codecs';
import { isSameMember } from '@/native/secure-engine/policies';
import type { SecureMember, SecurePolicyCheckpoint } from '@/native/secure-engine/records';
import { domainBytes } from '@/native/secure-engine/signed-bytes';
import { Approvals } from '../trust/approvals';
import { parseSecureCheckpoint, parseSecureMember } from '../trust/policy';

/** Which waiting message is meant, and from which device. */
export type SecureRecoverySource = {
  readonly room: string;
  readonly queueId: string;
  readonly wireId: string;
  readonly wireDigest: string;
  readonly logicalId: string;
  readonly device: string;
};

type Decision = 'send' | 'cancel';

/** The owner's decision about one message and one circle of recipients. It counts as the object that was made for it. */
export type SecureSendRecoveryApproval = {
  readonly v: 3;
  readonly instance: string;
  readonly source: SecureRecoverySource;
  readonly checkpoint: SecurePolicyCheckpoint;
  readonly decision: Decision;
  readonly digest: string;
};

const issued = new Approvals<SecureSendRecoveryApproval, null>();
const SOURCE = ['room', 'queueId', 'wireId', 'wireDigest', 'logicalId', 'device'];

export function approveSecureSendRecovery(
  source: SecureRecoverySource,
  checkpoint: SecurePolicyCheckpoint,
  member: SecureMember,
  instance: string,
  decision: Decision,
): SecureSendRecoveryApproval {
  // Errors from the parsers end in the same message as a refused decision, so the caller can't
  // tell which condition failed.
  try {
    const actor = parseSecureMember(member);
    const decided = {
      v: 3,
      instance,
      source: parseSource(source),
      checkpoint: parseSecureCheckpoint(checkpoint),
    } as const;
    const { policy } = decided.checkpoint;
    // Sending needs the actor among the policy's members, while a device that has dropped out of
    // them may still cancel. In both cases the source has to name the checkpoint's room and the
    // actor's device.
    const isAllowed =
      isIdentifier(instance, 32) &&
      (decision === 'cancel' || decision === 'send') &&
      decided.source.room === policy.conversation &&
      decided.source.device === actor.device &&
      (decision === 'cancel' || policy.members.some(known => isSameMember(known, actor)));
    if (!isAllowed) throw outdated();
    return issued.issue({ ...decided, decision, digest: digestOf({ ...decided, decision }) }, null);
  } catch {
    throw outdated();
  }
}

/** Fails unless the approval was given here for exactly this, and nothing of it has changed. */
export function assertSecureSendRecovery(
  approval: SecureSendRecoveryApproval,
  source: SecureRecoverySource,
  checkpoint: SecurePolicyCheckpoint,
  instance: string,
  decision: Decision,
): SecureSendRecoveryApproval {
  const asked = { instance, source: parseSource(source), checkpoint: parseSecureCheckpoint(checkpoint), decision };
  // The first comparison notices a field of the approval that changed after it was issued, the
  // second a different question: an approval for 'send' fails when 'cancel' is asked.
  if (!issued.has(approval) || approval.digest !== digestOf(approval) || approval.digest !== digestOf(asked)) {
    throw outdated();
  }
  return approval;
}

function digestOf({
  instance,
  source,
  checkpoint,
  decision,
}: Omit<SecureSendRecoveryApproval, 'v' | 'digest'>): string {
  // The values go in as an array, so their order is part of the digest and has to stay the same
  // for giving and checking.
  return hex(sha512(domainBytes('local-send-recovery-approval', [3, instance, source, checkpoint, decision])));
}

function parseSource(value: unknown): SecureRecoverySource {
  if (
    !isExactRecord(value, SOURCE) ||
    !isIdentifier(value.room, 64) ||
    !isIdentifier(value.wireDigest, 64) ||
    !isIdentifier(value.queueId, 32) ||
    !isIdentifier(value.wireId, 32) ||
    !isIdentifier(value.logicalId, 32) ||
    !isIdentifier(value.device, 32)
  ) {
    throw outdated();
  }
  // Copied into a new object, so that later changes to the caller's record don't reach the
  // approval.
  const { room, queueId, wireId, wireDigest, logicalId, device } = value;
  return { room, queueId, wireId, wireDigest, logicalId, device };
}

function outdated(): Error {
  return new Error('Решение об отправке устарело. Проверьте получателей ещё раз.');
}
