/*
 * Answers the server's check during registration by decrypting its challenge with the profile's
 * secret key.
 */
import { deriveBoxKey } from '@/basics/box-key';
import { isHex, isRecord } from '@/basics/record-checks';
import { hex, unhex } from '@/core/crypto/codecs';
import type { Identity } from '@/core/crypto/identity';
import { secretBox } from '@/platform/secret-box';

/** Opens the server's riddle: only the device that holds the identity's secret key can. */
export function answerDeviceClaim(challenge: unknown, identity: Identity): { id: string; answer: string } {
  try {
    if (!isRecord(challenge)) throw new Error('no challenge');
    const { id, publicKey, nonce, ciphertext } = challenge;
    // Lengths count hex digits, so the nonce is 24 bytes and the ciphertext 48.
    if (!isHex(id, 32) || !isHex(publicKey, 64) || !isHex(nonce, 48) || !isHex(ciphertext, 96)) {
      throw new Error('malformed');
    }
    const key = deriveBoxKey(unhex(identity.secretKey), unhex(publicKey));
    return { id, answer: hex(secretBox(key, unhex(nonce)).decrypt(unhex(ciphertext))) };
  } catch {
    // Malformed fields and failed decryption give one message, and no answer that could be sent.
    throw new Error('Не удалось проверить подключение. Повторите вход.');
  }
}
