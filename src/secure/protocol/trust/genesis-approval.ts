import { sha512 } from '@noble/hashes/sha2.js';
import { hex } from '@/core/crypto/codecs';
import { isSameMember } from '@/native/secure-engine/policies';
import type {
  SecureAttempt,
  SecureChatContext,
  SecureGenesis,
  SecureMember,
  SecurePolicy,
} from '@/native/secure-engine/records';
import type { SecureMessagingStatus } from '@/native/secure-messaging';
import { Approvals } from './approvals';
import { conversationContext, secureContextKey } from './chat-context';
import {
  automaticApprovals,
  automaticStatus,
  isApprovalOf,
  isSameDigest,
  type SecureDeviceApproval,
  trustedDevices,
} from './device-approval';
import { secureGenesisFingerprint, secureGenesisSigningBytes } from './genesis';
import { parseSecureAttempt, parseSecurePolicy } from './policy';
import { requireTrust } from './trust-failure';

/** This installation may create the room, or enter it, that this genesis founds. */
export type SecureGenesisApproval = {
  readonly v: 3;
  readonly installInstance: string;
  readonly context: SecureChatContext;
  readonly policy: SecurePolicy;
  readonly creator: string;
  /** The room's anchor: of the signed bytes. */
  readonly digest: string;
  readonly attempt?: SecureAttempt;
};

/** What a room is entered on. */
export type AnchorGround = {
  readonly devices: readonly SecureDeviceApproval[];
  readonly isAutomatic?: boolean;
  /** The anchor that the new one was compared with. */
  readonly previousAnchor?: string;
};

export const genesisApprovals = new Approvals<SecureGenesisApproval, AnchorGround>();

/** For a room whose devices people have looked at, all in the same way. */
export function approveSecureGenesis(
  context: unknown,
  policy: unknown,
  creator: string,
  devices: readonly SecureDeviceApproval[],
  own: SecureMember,
  installInstance: string,
  attempt?: unknown,
): SecureGenesisApproval {
  const trusted = trustedDevices(policy, devices, own, installInstance);
  requireTrust(devices.every(({ method }) => method !== 'pinned' && method === devices[0]!.method));
  return approveOwn({ context, policy: trusted, creator, attempt }, devices, installInstance);
}

/** For a room that the device creates on its own. */
export function approveAutomaticSecureGenesis(
  context: SecureChatContext,
  policy: unknown,
  creator: string,
  devices: readonly SecureDeviceApproval[],
  own: SecureMember,
  status: SecureMessagingStatus,
): SecureGenesisApproval {
  automaticStatus(status, own, context);
  automaticApprovals(devices, status);
  const trusted = trustedDevices(policy, devices, own, status.instance);
  requireTrust(creator === own.device);
  return approveOwn({ context, policy: trusted, creator }, devices, status.instance, true);
}

function approveOwn(
  { context, policy, creator, attempt }: { context: unknown; policy: SecurePolicy; creator: string; attempt?: unknown },
  devices: readonly SecureDeviceApproval[],
  installInstance: string,
  isAutomatic = false,
): SecureGenesisApproval {
  const digest = hex(sha512(secureGenesisSigningBytes(context, policy, creator, attempt)));
  requireTrust(devices.length === policy.members.length - 1);
  const founded = { context: conversationContext(context), policy, creator, digest };
  return genesisApprovals.issue(
    { v: 3, installInstance, ...founded, ...(attempt !== undefined && { attempt: parseSecureAttempt(attempt) }) },
    { devices: [...devices], isAutomatic },
  );
}

/**
 * For an invitation from a device that the user trusts. One that takes the place of another needs `reviewedDigest`: the anchor
 * that people have compared.
 */
export function approveReceivedSecureGenesis(
  genesis: SecureGenesis,
  context: SecureChatContext,
  device: SecureDeviceApproval,
  own: SecureMember,
  installInstance: string,
  reviewedDigest?: string,
): SecureGenesisApproval {
  requireTrust(device.method !== 'pinned');
  return approveReceived(genesis, context, device, own, installInstance, { reviewedDigest });
}

/** For an invitation that the device follows on its own. */
export function approveAutomaticReceivedSecureGenesis(
  genesis: SecureGenesis,
  context: SecureChatContext,
  device: SecureDeviceApproval,
  own: SecureMember,
  status: SecureMessagingStatus,
): SecureGenesisApproval {
  automaticStatus(status, own, context);
  automaticApprovals([device], status);
  return approveReceived(genesis, context, device, own, status.instance, { isAutomatic: true });
}

function approveReceived(
  genesis: SecureGenesis,
  context: SecureChatContext,
  device: SecureDeviceApproval,
  own: SecureMember,
  installInstance: string,
  { reviewedDigest, isAutomatic = false }: { reviewedDigest?: string; isAutomatic?: boolean },
): SecureGenesisApproval {
  const digest = secureGenesisFingerprint(genesis);
  const policy = approvedInvitation(genesis, context, device, own, installInstance);
  const { creator, attempt } = genesis;
  if (attempt || reviewedDigest !== undefined) requireTrust(isSameDigest(reviewedDigest, digest));
  return genesisApprovals.issue(
    {
      v: 3,
      installInstance,
      context: conversationContext(context),
      policy,
      creator,
      digest,
      ...(attempt && { attempt: parseSecureAttempt(attempt) }),
    },
    { devices: [device], isAutomatic },
  );
}

/** The members of a room for `context` that lets this device in, and whose creator is the approved one. */
export function approvedInvitation(
  anchor: Pick<SecureGenesis, 'context' | 'policy' | 'creator'>,
  context: SecureChatContext,
  device: SecureDeviceApproval,
  own: SecureMember,
  installInstance: string,
): SecurePolicy {
  const policy = parseSecurePolicy(anchor.policy);
  const creator = policy.members.find(member => member.device === anchor.creator);
  requireTrust(
    creator !== undefined &&
      isApprovalOf(device, creator, installInstance) &&
      policy.members.some(member => isSameMember(member, own)) &&
      secureContextKey(anchor.context) === secureContextKey(context),
  );
  return policy;
}

export function assertTrustedSecureGenesis(
  approval: SecureGenesisApproval,
  context: SecureChatContext,
  installInstance: string,
): SecurePolicy {
  requireTrust(
    genesisApprovals.has(approval) &&
      approval.installInstance === installInstance &&
      secureContextKey(approval.context) === secureContextKey(context),
  );
  return approval.policy;
}

/** The members, when the signed genesis is exactly the approved one. */
export function verifySecureGenesis(
  genesis: SecureGenesis,
  approval: SecureGenesisApproval,
  installInstance: string,
): SecurePolicy {
  const policy = assertTrustedSecureGenesis(approval, genesis.context, installInstance);
  requireTrust(secureGenesisFingerprint(genesis) === approval.digest);
  return policy;
}
