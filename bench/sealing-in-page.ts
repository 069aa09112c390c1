import { xsalsa20poly1305 } from '@noble/ciphers/salsa.js';
import { bytesToHex, hexToBytes } from '@noble/ciphers/utils.js';

/** The module of the built app that seals. */
declare const sealing: typeof import('@/core/crypto/local-sealing');

const key = '1'.repeat(64);
const identity = { publicKey: key, secretKey: key, historyKey: key };
const value = { text: 'a message, '.repeat((1 << 20) / 11) };
const encoder = new TextEncoder();
const random = (count: number) => crypto.getRandomValues(new Uint8Array(count));

export function withLibrary(): void {
  const nonce = random(24);
  const ciphertext = xsalsa20poly1305(hexToBytes(key), nonce).encrypt(encoder.encode(JSON.stringify(value)));
  JSON.stringify({ nonce: bytesToHex(nonce), ciphertext: bytesToHex(ciphertext) });
}

export function withApp(): void {
  sealing.encryptLocal(value, identity, random);
}
