import { x25519 } from '@noble/curves/ed25519.js';
import { isHex, isIdentifier } from '@/basics/record-checks';
import type { RandomSource } from '@/platform/random';
import { hex, unhex } from './codecs';

/** What a profile is to its device: all three are 32 bytes as lower-case hex. */
export type Identity = {
  /** The profile's address towards its contacts. Always the key that belongs to `secretKey`. */
  publicKey: string;
  secretKey: string;
  /** Seals everything that the device stores. It has nothing to do with the other two. */
  historyKey: string;
};

export const INVALID_PUBLIC_KEY = 'Ключ собеседника должен содержать 64 шестнадцатеричных символа.';

/** Takes a key as a person may have pasted it and gives its one valid form. */
export function validatePublicKey(key: string): string {
  const normal = typeof key === 'string' ? key.trim().toLowerCase() : '';
  if (!isIdentifier(normal, 64)) throw new Error(INVALID_PUBLIC_KEY);
  return normal;
}

export function makeIdentity(random: RandomSource): Identity {
  const secretKey = random(32);
  const historyKey = random(32);
  return { publicKey: publicKeyOf(secretKey), secretKey: hex(secretKey), historyKey: hex(historyKey) };
}

export function sameKeys(one: Identity, other: Identity): boolean {
  return one.publicKey === other.publicKey && one.historyKey === other.historyKey && one.secretKey === other.secretKey;
}

/** Gives back the same object when its keys are whole and belong together. */
export function validateIdentity(identity: Identity): Identity {
  if (
    !isHex(identity?.secretKey, 64) ||
    !isHex(identity.historyKey, 64) ||
    publicKeyOf(unhex(identity.secretKey)) !== identity.publicKey
  ) {
    throw new Error('Ключ устройства повреждён.');
  }
  return identity;
}

function publicKeyOf(secretKey: Uint8Array): string {
  return hex(x25519.getPublicKey(secretKey));
}
