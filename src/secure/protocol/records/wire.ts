import { isTextWithin } from '@/basics/record-checks';
import { decodeBase64, digestFile } from '@/core/crypto/codecs';

export const secureMessagingLimits = {
  snapshot: 12_582_912,
  /** Characters of one protocol message in base64. */
  wire: 2_097_152,
  pending: 1000,
  pendingBytes: 33_554_432,
  rows: 100_000,
} as const;

export function invalidRecovery(): Error {
  return new Error('INVALID_SECURE_RECOVERY');
}

/** The bytes of a base64 text that could have no other form. */
export function strictSecureWire(text: unknown): Uint8Array {
  if (!isTextWithin(text, 1, secureMessagingLimits.wire)) throw invalidRecovery();
  try {
    return decodeBase64(text);
  } catch {
    throw invalidRecovery();
  }
}

export async function secureWireDigest(text: unknown): Promise<string> {
  const bytes = strictSecureWire(text);
  try {
    return await digestFile(bytes);
  } finally {
    bytes.fill(0);
  }
}
