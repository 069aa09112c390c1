import { hsalsa } from '@noble/ciphers/salsa.js';
import { sharedSecret } from '@/platform/shared-secret';

const SIGMA = words(new TextEncoder().encode('expand 32-byte k'));
const NO_INPUT = new Uint32Array(4);

/**
 * The key of a NaCl box between two key pairs: the same from both sides. Fails for the few public keys that give
 * everybody the same secret, as nothing sealed with it would be private.
 */
export function deriveBoxKey(secretKey: Uint8Array, publicKey: Uint8Array): Uint8Array {
  const secret = sharedSecret(secretKey, publicKey);
  const key = new Uint32Array(8);
  hsalsa(SIGMA, words(secret), NO_INPUT, key);
  secret.fill(0);
  return new Uint8Array(key.buffer);
}

function words(bytes: Uint8Array): Uint32Array {
  return new Uint32Array(bytes.slice().buffer);
}
