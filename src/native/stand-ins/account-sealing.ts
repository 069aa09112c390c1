import { gcm } from '@noble/ciphers/aes.js';

/** AES-256-GCM with its tag behind the ciphertext. What was sealed in one `context` opens in no other. */
export async function sealForAccount(
  clear: Uint8Array,
  key: Uint8Array,
  iv: Uint8Array,
  context: Uint8Array,
): Promise<Uint8Array> {
  return gcm(key, iv, context).encrypt(clear);
}

export async function openForAccount(
  sealed: Uint8Array,
  key: Uint8Array,
  iv: Uint8Array,
  context: Uint8Array,
): Promise<Uint8Array> {
  return gcm(key, iv, context).decrypt(sealed);
}
