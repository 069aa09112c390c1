import { sha512 as sha512Now } from '@noble/hashes/sha2.js';

/** Up to here the browser takes longer to hand the bytes over than to go through them. */
const SHORT = 16_384;

export async function sha512(bytes: Uint8Array): Promise<Uint8Array<ArrayBuffer>> {
  if (bytes.length <= SHORT) return sha512Now(bytes) as Uint8Array<ArrayBuffer>;
  return new Uint8Array(await crypto.subtle.digest('SHA-512', bytes as Uint8Array<ArrayBuffer>));
}
