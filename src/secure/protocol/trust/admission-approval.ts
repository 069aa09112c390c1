/*
 * Turns an admission into an approval record: the admission is fingerprinted, its policy is
 * checked against the approved device and the own member, and the result is issued frozen. The
 * device approval and the previous anchor are kept beside the record as its ground, not inside it.
 * A later step can reach them only with the very object returned here, since a copy has no ground.
 */
import { isHex } from '@/basics/record-checks';
import type { SecureAdmission, SecureChatContext, SecureMember } from '@/native/secure-engine/records';
import { Approvals } from './approvals';
import { conversationContext } from './chat-context';
import type { SecureDeviceApproval } from './device-approval';
import { secureAdmissionFingerprint } from './genesis';
import { type AnchorGround, approvedInvitation, type SecureGenesisApproval } from './genesis-approval';
import { parseSecureAttempt } from './policy';
import { requireTrust } from './trust-failure';

/** This installation may enter a room that is under way. */
export type SecureAdmissionApproval = SecureGenesisApproval & {
  readonly previousEpoch: number;
  readonly previousTranscript: string;
  readonly previousPolicy: string;
};

export const admissionApprovals = new Approvals<SecureAdmissionApproval, AnchorGround>();

/** `previousAnchor`: of the room as this device knew it before. */
export function approveSecureAdmission(
  admission: SecureAdmission,
  context: SecureChatContext,
  device: SecureDeviceApproval,
  own: SecureMember,
  installInstance: string,
  previousAnchor?: string,
): SecureAdmissionApproval {
  const digest = secureAdmissionFingerprint(admission);
  const policy = approvedInvitation(admission, context, device, own, installInstance);
  // A device that is merely pinned does not carry an admission.
  requireTrust(device.method !== 'pinned');
  // With a previous anchor only a compared fingerprint will do; a 'continuity' approval passes
  // only when there is none.
  requireTrust(previousAnchor === undefined || (isHex(previousAnchor, 128) && device.method === 'fingerprint'));
  const { creator, previousEpoch, previousTranscript, previousPolicy, attempt } = admission;
  return admissionApprovals.issue(
    {
      v: 3,
      installInstance,
      context: conversationContext(context),
      policy,
      creator,
      digest,
      previousEpoch,
      previousTranscript,
      previousPolicy,
      ...(attempt && { attempt: parseSecureAttempt(attempt) }),
    },
    { devices: [device], previousAnchor },
  );
}
