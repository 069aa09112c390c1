/*
 * Approves a role change, a departure or the closing of a group, and later confirms that such an
 * approval still holds. An approval is computed from a parsed checkpoint, given a digest and
 * entered in `issued`. Before acting on it, a caller passes it to the assert function with the
 * current checkpoint; when only the epoch has moved on, a role change can be rebased first, which
 * yields a new approval.
 */
import { sha512 } from '@noble/hashes/sha2.js';
import { isExactRecord, isIdentifier } from '@/basics/record-checks';
import { hex } from '@/core/crypto/codecs';
import { isSameMember, mayClose } from '@/native/secure-engine/policies';
import type { SecureMember, SecurePolicy, SecurePolicyCheckpoint } from '@/native/secure-engine/records';
import { domainBytes } from '@/native/secure-engine/signed-bytes';
import { Approvals } from './approvals';
import { secureConversationId } from './chat-context';
import { hasOnlyMovedOn, isSameCheckpoint } from './membership';
import { parseSecureCheckpoint, parseSecureMember, parseSecurePolicy } from './policy';
import { requireTrust } from './trust-failure';

export type SecureGroupChange =
  | { readonly action: 'role'; readonly target: string; readonly role: 'admin' | 'member' }
  | { readonly action: 'leave' }
  | { readonly action: 'close' };

/** A member gives somebody a role, leaves a group or closes it. */
export type SecureGroupLifecycleApproval = {
  readonly v: 3;
  readonly installInstance: string;
  readonly groupId: string;
  readonly id: string;
  readonly action: SecureGroupChange['action'];
  readonly actor: SecureMember;
  /**
   * An account, not a device. It is null, like `role`, unless the action is 'role'.
   */
  readonly target: string | null;
  readonly role: 'admin' | 'member' | null;
  readonly previous: SecurePolicyCheckpoint;
  /** With the new administrators. */
  readonly policy: SecurePolicy | null;
  readonly digest: string;
};

/**
 * `requireOwn` asks this registry about an approval before it compares any field, so matching
 * contents alone are not enough.
 */
const issued = new Approvals<SecureGroupLifecycleApproval, null>();

export function approveSecureGroupLifecycle(
  groupId: string,
  id: string,
  change: SecureGroupChange,
  checkpoint: SecurePolicyCheckpoint,
  actor: SecureMember,
  installInstance: string,
): SecureGroupLifecycleApproval {
  const previous = parseSecureCheckpoint(checkpoint);
  const self = parseSecureMember(actor);
  // The checkpoint has to be that of the named group, and the actor has to be among its members as
  // they stand there.
  requireTrust(
    isIdentifier(id, 32) &&
      isIdentifier(installInstance, 32) &&
      previous.policy.conversation === secureConversationId({ kind: 'group', groupId }) &&
      previous.policy.members.some(member => isSameMember(member, self)),
  );
  const { action } = change;
  const { target, role, policy } = outcomeOf(change, previous.policy, self);
  // Covers each field of the approval except the digest itself. The order is part of the hashed
  // input, so moving an entry would change the digests.
  const tuple = [3, installInstance, groupId, id, action, self, target, role, previous, policy];
  const digest = hex(sha512(domainBytes('group-lifecycle-approval', tuple)));
  return issued.issue(
    { v: 3, installInstance, groupId, id, action, actor: self, target, role, previous, policy, digest },
    null,
  );
}

function outcomeOf(
  change: SecureGroupChange,
  policy: SecurePolicy,
  actor: SecureMember,
): Pick<SecureGroupLifecycleApproval, 'target' | 'role' | 'policy'> {
  if (change.action !== 'role') {
    const isAllowed = change.action === 'leave' || (change.action === 'close' && mayClose(policy, actor));
    // The exact shape keeps a stray target or role out of a departure or closing, and an unknown
    // action ends here because neither case allows it.
    requireTrust(isExactRecord(change, ['action']) && isAllowed);
    return { target: null, role: null, policy: null };
  }
  const { target, role } = change;
  requireTrust(isExactRecord(change, ['action', 'target', 'role']));
  // A role belongs to an account, so it reaches all the devices that the account has in the room.
  // An account that is not a member gives an empty list, and the change is then refused below as
  // having no effect.
  const devices = policy.members.filter(member => member.account === target).map(member => member.device);
  requireTrust((role === 'admin' || role === 'member') && policy.administrators.includes(actor.device));
  const others = policy.administrators.filter(device => !devices.includes(device));
  // The target's devices are taken out first, so none is listed twice. With administrators [d1]
  // and a target that owns d2 and d3, 'admin' gives d1, d2 and d3, and 'member' would bring it
  // back to d1; the revision goes up by one each time.
  const administrators = role === 'admin' ? [...others, ...devices] : others;
  const next = parseSecurePolicy({ ...policy, administrators, revision: policy.revision + 1 });
  // Refuses a change that changes nothing, such as making an administrator of one who is. Joining
  // the lists works as a comparison because both have been through the policy parser, which puts
  // them in one order.
  requireTrust(next.administrators.join() !== policy.administrators.join());
  return { target, role, policy: next };
}

/** Fails unless the room is still the one that this was approved for, by this device. */
export function assertTrustedSecureGroupLifecycle(
  approval: SecureGroupLifecycleApproval,
  checkpoint: SecurePolicyCheckpoint,
  actor: SecureMember,
  installInstance: string,
): SecureGroupLifecycleApproval {
  requireOwn(approval, actor, installInstance);
  // The match is exact, epoch and transcript included, so any step of the room makes the approval
  // fail here until it is rebased.
  requireTrust(isSameCheckpoint(approval.previous, parseSecureCheckpoint(checkpoint)));
  return approval;
}

/** A change of roles, approved for the room as it is now: only its epoch may have moved on. */
export function rebaseSecureGroupLifecycleApproval(
  approval: SecureGroupLifecycleApproval,
  checkpoint: SecurePolicyCheckpoint,
  actor: SecureMember,
  installInstance: string,
): SecureGroupLifecycleApproval {
  requireOwn(approval, actor, installInstance);
  const { groupId, id, action, target, role, previous } = approval;
  // Leaving and closing cannot be rebased; they need a fresh approval. Past this check `outcomeOf`
  // has set both target and role, which the `!` marks below rest on.
  requireTrust(action === 'role' && hasOnlyMovedOn(previous, parseSecureCheckpoint(checkpoint)));
  const change = { action, target: target!, role: role! } as const;
  // Runs the full approval again under the same `id`, so the actor's rights are checked against
  // the new checkpoint and the digest covers it.
  return approveSecureGroupLifecycle(groupId, id, change, checkpoint, actor, installInstance);
}

function requireOwn(approval: SecureGroupLifecycleApproval, actor: SecureMember, installInstance: string): void {
  requireTrust(
    issued.has(approval) &&
      approval.installInstance === installInstance &&
      isSameMember(approval.actor, parseSecureMember(actor)),
  );
}
