import { randomBytes } from 'node:crypto';
import { x25519 } from '@noble/curves/ed25519.js';
import type { UnknownRecord } from '@/basics/record-checks';
import { readHex, readId } from '../ground/fields';
import { Refusal } from '../ground/refusal';
import { isSame } from '../ground/secret';
import type { Server } from '../ground/server';
import { boxCipher } from './sealed-box';

const CLAIM_MS = 300_000;

/** A riddle that only the holder of the key can open. */
export type Challenge = {
  readonly id: string;
  readonly publicKey: string;
  readonly nonce: string;
  readonly ciphertext: string;
};

/**
 * Seals 32 bytes for the key that is to be registered. The server works them out again from the id, which also tells
 * when the challenge ends: nothing is stored for keys that never answer.
 */
export function challenge({ secret, now }: Server, key: string): Challenge {
  const id = (now() + CLAIM_MS).toString(16).padStart(12, '0') + randomBytes(10).toString('hex');
  const answer = Buffer.from(secret.derive('device claim', id + key), 'hex');
  const own = x25519.keygen();
  const nonce = randomBytes(24);
  return {
    id,
    publicKey: Buffer.from(own.publicKey).toString('hex'),
    nonce: nonce.toString('hex'),
    ciphertext: Buffer.from(boxCipher(own.secretKey, key, nonce).encrypt(answer)).toString('hex'),
  };
}

/** Refuses an answer that the holder of the key didn't give in time. */
export function requireClaim({ secret, now }: Server, key: string, claim: UnknownRecord): void {
  const id = readId(claim.id);
  const isAnswered = isSame(readHex(claim.answer, 64), secret.derive('device claim', id + key));
  if (!isAnswered || Number.parseInt(id.slice(0, 12), 16) <= now()) {
    throw new Refusal(403, 'Не удалось проверить подключение. Повторите вход.');
  }
}
