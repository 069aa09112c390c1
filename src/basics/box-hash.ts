import { hsalsa } from '@noble/ciphers/salsa.js';

const SIGMA = words(new TextEncoder().encode('expand 32-byte k'));
const NO_INPUT = new Uint32Array(4);

/** The key of a NaCl box, from what its two key pairs share. The secret is cleared. */
export function boxKeyOf(secret: Uint8Array): Uint8Array {
  const key = new Uint32Array(8);
  hsalsa(SIGMA, words(secret), NO_INPUT, key);
  secret.fill(0);
  return new Uint8Array(key.buffer);
}

function words(bytes: Uint8Array): Uint32Array {
  return new Uint32Array(bytes.slice().buffer);
}
