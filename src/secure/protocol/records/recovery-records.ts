import { isExactRecord, isHex, isIntegerWithin } from '@/basics/record-checks';

/** One try of an invitation that is issued anew. */
export type SecureAttempt = {
  generation: number;
  id: string;
  /** The anchor that this try takes the place of. */
  replaces: string;
};

/** The engine's signed request to replace an invitation that was never published. */
export type SecureInvitationReplacement = {
  v: 3;
  conversation: string;
  account: string;
  device: string;
  id: string;
  oldAnchor: string;
  oldWireId: string;
  oldWireDigest: string;
  attempt: SecureAttempt;
  policyDigest: string;
  signature: string;
};

const REPLACEMENT_HEX = {
  conversation: 64,
  account: 64,
  device: 32,
  id: 32,
  oldAnchor: 128,
  oldWireId: 32,
  oldWireDigest: 64,
  policyDigest: 64,
  signature: 128,
};

/** As the wire has it: identifiers of zeros only pass here. */
export function parseSecureAttempt(value: unknown): SecureAttempt {
  if (
    !isExactRecord(value, ['generation', 'id', 'replaces']) ||
    !isIntegerWithin(value.generation, 1) ||
    !isHex(value.id, 32) ||
    !isHex(value.replaces, 128)
  ) {
    throw invalidRecovery();
  }
  return { generation: value.generation, id: value.id, replaces: value.replaces };
}

export function parseSecureInvitationReplacement(value: unknown): SecureInvitationReplacement {
  const texts = Object.entries(REPLACEMENT_HEX);
  if (
    !isExactRecord(value, ['v', 'attempt', ...texts.map(([name]) => name)]) ||
    value.v !== 3 ||
    !texts.every(([name, length]) => isHex(value[name], length))
  ) {
    throw invalidRecovery();
  }
  const attempt = parseSecureAttempt(value.attempt);
  if (attempt.replaces !== value.oldAnchor) throw invalidRecovery();
  return { ...value, attempt } as SecureInvitationReplacement;
}

function invalidRecovery(): Error {
  return new Error('INVALID_SECURE_RECOVERY');
}
