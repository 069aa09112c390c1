import { equalBytes } from '@noble/ciphers/utils.js';
import { isHex, isIdentifier } from '@/basics/record-checks';
import { unhex } from '@/core/crypto/codecs';
import { isSameMember } from '@/native/secure-engine/policies';
import type { SecureChatContext, SecureDeviceCard, SecureMember, SecurePolicy } from '@/native/secure-engine/records';
import type { SecureMessagingStatus } from '@/native/secure-messaging';
import { Approvals } from './approvals';
import { secureContextKey, secureConversationId } from './chat-context';
import { parseSecureDeviceCard, secureDeviceFingerprint } from './device-card';
import { parseSecureMember, parseSecurePolicy } from './policy';
import { requireTrust } from './trust-failure';

/** This installation trusts one device of a contact. */
export type SecureDeviceApproval = {
  readonly v: 3;
  readonly installInstance: string;
  readonly peer: string;
  readonly accountId: string;
  readonly device: string;
  readonly signatureKey: string;
  readonly fingerprint: string;
  readonly confirmedAt: number;
  /** People compared its fingerprint, it answered with the contact's own key, or the engine knows it already. */
  readonly method: 'fingerprint' | 'continuity' | 'pinned';
  /** What it answered to. */
  readonly challenge: string;
};

const issued = new Approvals<SecureDeviceApproval, null>();

export function approveSecureDeviceFingerprint(
  card: unknown,
  fingerprint: string,
  installInstance: string,
  confirmedAt: number,
): SecureDeviceApproval {
  const checked = parseSecureDeviceCard(card, confirmedAt);
  requireTrust(isSameDigest(fingerprint, secureDeviceFingerprint(checked)));
  return approveDevice(checked, installInstance, confirmedAt, 'fingerprint');
}

/** `accountId` is what the contact is known by. */
export function approveSecurePinnedDevice(
  card: unknown,
  accountId: string,
  status: SecureMessagingStatus,
  installInstance: string,
  confirmedAt: number,
): SecureDeviceApproval {
  const checked = parseSecureDeviceCard(card, confirmedAt);
  requireTrust(checked.accountId === accountId && installInstance === status.instance);
  automaticStatus(status, status.device);
  requireTrust(isPinned(status, checked.account, checked));
  return approveDevice(checked, installInstance, confirmedAt, 'pinned');
}

/** For whoever has checked that the card is the contact's. */
export function approveDevice(
  card: SecureDeviceCard,
  installInstance: string,
  confirmedAt: number,
  method: SecureDeviceApproval['method'],
  challenge = '',
): SecureDeviceApproval {
  requireTrust(isIdentifier(installInstance, 32));
  const { account: peer, accountId, device, signatureKey } = card;
  const fingerprint = secureDeviceFingerprint(card);
  return issued.issue(
    { v: 3, installInstance, peer, accountId, device, signatureKey, fingerprint, confirmedAt, method, challenge },
    null,
  );
}

/** Whether this installation has approved exactly this device. */
export function isApprovalOf(approval: SecureDeviceApproval, member: SecureMember, installInstance: string): boolean {
  return (
    issued.has(approval) &&
    approval.installInstance === installInstance &&
    isSameMember({ ...approval, account: approval.peer }, member)
  );
}

/** The policy, when each device in it other than the own one has exactly one approval. */
export function trustedDevices(
  policy: unknown,
  approvals: readonly SecureDeviceApproval[],
  own: SecureMember,
  installInstance: string,
): SecurePolicy {
  const checked = parseSecurePolicy(policy);
  const self = parseSecureMember(own);
  requireTrust(isIdentifier(installInstance, 32) && checked.members.some(member => isSameMember(member, self)));
  for (const member of checked.members) {
    if (member.device === self.device) continue;
    requireTrust(approvals.filter(approval => isApprovalOf(approval, member, installInstance)).length === 1);
  }
  return checked;
}

/** Fails unless the device may enter rooms on its own, and has none yet for `context`. */
export function automaticStatus(
  status: SecureMessagingStatus | null,
  own: SecureMember | undefined,
  context?: SecureChatContext,
): void {
  const self = parseSecureMember(own);
  requireTrust(
    status !== null &&
      status.owner === self.account &&
      status.ready &&
      isIdentifier(status.instance, 32) &&
      !status.legacyBlocked &&
      !status.requiresVerification &&
      isSameMember(parseSecureMember(status.device), self),
  );
  if (!context) return;
  const [contextKey, room] = [secureContextKey(context), secureConversationId(context)];
  requireTrust(!status.fences.some(fence => fence.contextKey === contextKey || fence.room === room));
}

/** What may be trusted without asking: devices that the engine knows, and the first ones of a contact of whom it knows none. */
export function automaticApprovals(approvals: readonly SecureDeviceApproval[], status: SecureMessagingStatus): void {
  for (const approval of approvals) {
    const { installInstance, method, peer } = approval;
    requireTrust(issued.has(approval) && installInstance === status.instance);
    if (method === 'pinned') requireTrust(isPinned(status, peer, approval));
    else requireTrust(method === 'continuity' && !status.authorities.some(authority => authority.peer === peer));
  }
}

function isPinned(
  { authorities }: SecureMessagingStatus,
  peer: string,
  { device, signatureKey }: Pick<SecureMember, 'device' | 'signatureKey'>,
): boolean {
  const pins = authorities.find(authority => authority.peer === peer)?.pins ?? [];
  return pins.some(pin => pin.device === device && pin.signatureKey === signatureKey);
}

export function isSameDigest(given: unknown, digest: string): boolean {
  return isHex(given, 128) && equalBytes(unhex(given), unhex(digest));
}
