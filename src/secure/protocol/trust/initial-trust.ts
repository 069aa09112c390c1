/*
 * Turns a genesis or admission approval into the record that the engine receives. The registry
 * that holds the approval decides its kind and supplies the ground stored with it; the ground's
 * device methods then decide whether an anchor may be replaced and which verification is reported.
 */
import { isHex } from '@/basics/record-checks';
import type { SecureInitialTrust } from '@/native/secure-engine/records';
import { admissionApprovals, type SecureAdmissionApproval } from './admission-approval';
import { secureContextKey } from './chat-context';
import { type AnchorGround, genesisApprovals, type SecureGenesisApproval } from './genesis-approval';
import { requireTrust } from './trust-failure';

/** What the engine is told of an approval before it creates or joins the room. `previousAnchor` is the one that is replaced. */
export function secureInitialTrust(
  approval: SecureGenesisApproval | SecureAdmissionApproval,
  previousAnchor?: string,
): SecureInitialTrust {
  const isAdmission = admissionApprovals.has(approval as SecureAdmissionApproval);
  const ground = isAdmission
    ? admissionApprovals.groundOf(approval as SecureAdmissionApproval)
    : genesisApprovals.groundOf(approval);
  // For a genesis with no attempt and no previous anchor both sides are undefined, so an ordinary
  // first entry passes here too.
  const isReplacement = !isAdmission && approval.attempt?.replaces === previousAnchor;
  requireTrust(isReplacement || previousAnchor === ground.previousAnchor);
  if (previousAnchor !== undefined) {
    // The length check matters because `every` is true for an empty list, which would let a
    // replacement through with no device compared.
    requireTrust(isHex(previousAnchor, 128) && ground.devices.length > 0);
    requireTrust(ground.devices.every(({ method }) => method === 'fingerprint'));
  }
  const { context, policy, creator, digest } = approval;
  return {
    v: 3,
    contextKey: secureContextKey(context),
    room: policy.conversation,
    anchorKind: isAdmission ? 'admission' : 'genesis',
    anchorDigest: digest,
    creatorDevice: creator,
    creatorSignatureKey: policy.members.find(member => member.device === creator)!.signatureKey,
    ...(previousAnchor !== undefined && { previousAnchorDigest: previousAnchor }),
    verification: verificationOf(ground),
    challenges: ground.devices
      .filter(({ method }) => method === 'continuity')
      .map(({ challenge: nonce, peer, device, signatureKey }) => ({ nonce, peer, device, signatureKey })),
  };
}

/**
 * The weaker method names the whole: one 'continuity' device among several 'fingerprint' ones
 * gives 'continuity'. The automatic flag comes before either.
 */
function verificationOf({ isAutomatic, devices }: AnchorGround): SecureInitialTrust['verification'] {
  if (isAutomatic) return 'automatic';
  return devices.some(({ method }) => method === 'continuity') ? 'continuity' : 'fingerprint';
}
