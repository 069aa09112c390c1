/*
 * Approves a change in which devices come into a room or go out of it, and later confirms or
 * renews that approval. The checkpoint before the change and the policy after it are parsed,
 * compared and hashed together, and the result is entered in `issued`. An approval holds for one
 * exact checkpoint; if the room's epoch advances with the policy unchanged, the rebase function
 * issues another for the new state.
 */
import { sha512 } from '@noble/hashes/sha2.js';
import { isIdentifier } from '@/basics/record-checks';
import { hex } from '@/core/crypto/codecs';
import { isAllowedChange, isSamePolicy } from '@/native/secure-engine/policies';
import type { SecureMember, SecurePolicy, SecurePolicyCheckpoint } from '@/native/secure-engine/records';
import { domainBytes } from '@/native/secure-engine/signed-bytes';
import { Approvals } from './approvals';
import { isApprovalOf, type SecureDeviceApproval } from './device-approval';
import { parseSecureCheckpoint, parseSecureMember, parseSecurePolicy } from './policy';
import { requireTrust } from './trust-failure';

/** An administrator lets devices into a room, or takes some out. */
export type SecureMembershipApproval = {
  readonly v: 3;
  readonly installInstance: string;
  readonly previous: SecurePolicyCheckpoint;
  readonly policy: SecurePolicy;
  readonly digest: string;
};

const issued = new Approvals<SecureMembershipApproval, null>();

/** `devices`: an approval for each device that comes in. */
export function approveSecureMembership(
  checkpoint: SecurePolicyCheckpoint,
  policy: SecurePolicy,
  devices: readonly SecureDeviceApproval[],
  actor: SecureMember,
  installInstance: string,
): SecureMembershipApproval {
  const previous = parseSecureCheckpoint(checkpoint);
  const next = parseSecurePolicy(policy);
  const before = new Set(previous.policy.members.map(member => member.device));
  const added = next.members.filter(member => !before.has(member.device));
  // Something must come in or go out, and the approvals must fit the newcomers exactly. From {a,
  // b} to {a, b, c}, one 'fingerprint' approval for c is needed; from {a, b} to {a}, the list must
  // be empty. A policy that keeps the same devices is refused here, whatever else it alters.
  requireTrust(
    isIdentifier(installInstance, 32) &&
      isAllowedChange(previous.policy, next, parseSecureMember(actor)) &&
      (added.length > 0 || next.members.length < before.size) &&
      devices.length === added.length &&
      devices.every(({ method }) => method === 'fingerprint') &&
      added.every(member => devices.some(device => isApprovalOf(device, member, installInstance))),
  );
  return issue(previous, next, installInstance);
}

/**
 * Used for first approvals and rebased ones alike, so both get their digest in the same way. It
 * checks nothing itself; callers must have done so.
 */
function issue(previous: SecurePolicyCheckpoint, policy: SecurePolicy, installInstance: string) {
  const digest = hex(sha512(domainBytes('membership-approval', [previous, policy])));
  return issued.issue({ v: 3, installInstance, previous, policy, digest }, null);
}

/** The approved members, when the room is still the one that they were approved for. */
export function assertTrustedSecureMembership(
  approval: SecureMembershipApproval,
  checkpoint: SecurePolicyCheckpoint,
  installInstance: string,
): SecurePolicy {
  requireTrust(
    issued.has(approval) &&
      approval.installInstance === installInstance &&
      isSameCheckpoint(approval.previous, parseSecureCheckpoint(checkpoint)),
  );
  return approval.policy;
}

/** The approval for the room as it is now: only its epoch may have moved on. */
export function rebaseSecureMembershipApproval(
  approval: SecureMembershipApproval,
  checkpoint: SecurePolicyCheckpoint,
  installInstance: string,
): SecureMembershipApproval {
  requireTrust(issued.has(approval) && approval.installInstance === installInstance);
  const current = parseSecureCheckpoint(checkpoint);
  requireTrust(hasOnlyMovedOn(approval.previous, current));
  // An unchanged checkpoint gives back the same approval. Otherwise the device approvals need not
  // be presented again, because the policy before the change is the same and so are the devices
  // that come in.
  return isSameCheckpoint(approval.previous, current) ? approval : issue(current, approval.policy, installInstance);
}

/**
 * Compares text, so key order counts. Both sides should come from `parseSecureCheckpoint`, which
 * builds its fields in one order.
 */
export function isSameCheckpoint(one: SecurePolicyCheckpoint, other: SecurePolicyCheckpoint): boolean {
  return JSON.stringify(one) === JSON.stringify(other);
}

/** Whether `current` is the room of `previous` at the same or a later epoch, with the same members. */
export function hasOnlyMovedOn(previous: SecurePolicyCheckpoint, current: SecurePolicyCheckpoint): boolean {
  // At an equal epoch the transcript must match too, since two transcripts there mean two
  // different histories. After epoch 5 with transcript t, both (5, t) and (6, u) pass, while (5,
  // u) and (4, t) fail.
  return (
    isSamePolicy(previous.policy, current.policy) &&
    previous.policyDigest === current.policyDigest &&
    (current.epoch > previous.epoch || (current.epoch === previous.epoch && current.transcript === previous.transcript))
  );
}
