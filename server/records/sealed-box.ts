import { xsalsa20poly1305 } from '@noble/ciphers/salsa.js';
import { x25519 } from '@noble/curves/ed25519.js';
import { boxKeyOf } from '@/basics/box-hash';
import { invalid } from '../ground/fields';

/** Seals and opens what travels between a secret key of the server's and somebody's public key. */
export function boxCipher(secretKey: Uint8Array, publicKey: string, nonce: Uint8Array) {
  return xsalsa20poly1305(boxKey(secretKey, publicKey), nonce);
}

/** Refuses a key for which no device can seal anything: whoever sends to several people at once would reach none of them. */
export function requireSealable(publicKey: string): void {
  boxKey(x25519.utils.randomSecretKey(), publicKey);
}

function boxKey(secretKey: Uint8Array, publicKey: string): Uint8Array {
  try {
    return boxKeyOf(x25519.getSharedSecret(secretKey, Buffer.from(publicKey, 'hex')));
  } catch {
    // One of the few keys that give everybody the same secret.
    throw invalid();
  }
}
