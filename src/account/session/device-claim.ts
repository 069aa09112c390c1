import { hsalsa, xsalsa20poly1305 } from '@noble/ciphers/salsa.js';
import { x25519 } from '@noble/curves/ed25519.js';
import { isHex, isRecord } from '@/basics/record-checks';
import { encodeUtf8, hex, unhex } from '@/core/crypto/codecs';
import type { Identity } from '@/core/crypto/identity';

/** Opens the server's riddle: only the device that holds the identity's secret key can. */
export function answerDeviceClaim(challenge: unknown, identity: Identity): { id: string; answer: string } {
  try {
    if (!isRecord(challenge)) throw new Error('no challenge');
    const { id, publicKey, nonce, ciphertext } = challenge;
    if (!isHex(id, 32) || !isHex(publicKey, 64) || !isHex(nonce, 48) || !isHex(ciphertext, 96)) {
      throw new Error('malformed');
    }
    const key = boxKey(unhex(identity.secretKey), unhex(publicKey));
    return { id, answer: hex(xsalsa20poly1305(key, unhex(nonce)).decrypt(unhex(ciphertext))) };
  } catch {
    throw new Error('Не удалось проверить подключение. Повторите вход.');
  }
}

/** The key of a NaCl box. */
function boxKey(secretKey: Uint8Array, publicKey: Uint8Array): Uint8Array {
  const key = new Uint32Array(8);
  const shared = x25519.getSharedSecret(secretKey, publicKey);
  hsalsa(words(encodeUtf8('expand 32-byte k')), words(shared), new Uint32Array(4), key);
  return new Uint8Array(key.buffer);
}

function words(bytes: Uint8Array): Uint32Array {
  return new Uint32Array(bytes.slice().buffer);
}
