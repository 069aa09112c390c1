/*
 * Fulfils `AesKey` with Web Crypto: the key is imported once, and each call brings its own nonce
 * and context.
 */
import type { AesKey } from './aes-gcm';

export async function aesKey(bytes: Uint8Array): Promise<AesKey> {
  const usages = ['encrypt', 'decrypt'] as const;
  // `false` makes the key non-extractable, so scripts can't export its bytes again.
  const key = await crypto.subtle.importKey('raw', bytes as Uint8Array<ArrayBuffer>, 'AES-GCM', false, usages);
  // No tag length is given, so Web Crypto takes 128 bits and puts the tag last, as `AesKey`
  // demands.
  const cipher = (nonce: Uint8Array, context?: Uint8Array) =>
    ({ name: 'AES-GCM', iv: nonce, ...(context && { additionalData: context }) }) as AesGcmParams;
  return {
    seal: async (clear, nonce, context) =>
      new Uint8Array(await crypto.subtle.encrypt(cipher(nonce, context), key, clear as Uint8Array<ArrayBuffer>)),
    open: async (sealed, nonce, context) =>
      new Uint8Array(await crypto.subtle.decrypt(cipher(nonce, context), key, sealed as Uint8Array<ArrayBuffer>)),
  };
}
