import { randomBytes } from 'node:crypto';
import { x25519 } from '@noble/curves/ed25519.js';
import { isRecord, type UnknownRecord } from '@/basics/record-checks';
import type { BoxBytes } from '../ground/fields';
import { randomHex } from '../ground/secret';
import type { Server } from '../ground/server';
import { type Card, cardFor } from './cards';
import { connectPair, isPaired } from './pairs';
import { admit, personByKey } from './people';
import { boxCipher } from './sealed-box';

/** What devices say to each other, opened. Nothing is known of `data` before it was read. */
export type Packet = {
  readonly id: string;
  readonly type: unknown;
  readonly time: number;
  readonly data: UnknownRecord;
};

/**
 * The contact that people write to when they need help. The server itself holds its key, so nobody signs in as it, and
 * its letters travel sealed like everybody's.
 */
export type SupportAccount = {
  readonly key: string;
  /** The card for the contacts of a person who has asked for it. */
  card(person: string): (Card & { service: 'support' }) | undefined;
  connect(person: string): void;
  /** Nothing when `person` didn't seal it for the support. */
  open(person: string, box: BoxBytes): Packet | undefined;
  seal(person: string, packet: Packet): BoxBytes;
};

export function supportAccount(server: Server): SupportAccount {
  const secretKey = Buffer.from(server.secret.derive('support account', ''), 'hex');
  const key = Buffer.from(x25519.getPublicKey(secretKey)).toString('hex');
  return {
    key,
    card(person) {
      if (!isPaired(server, person, key)) return undefined;
      // Devices know the contact by this name, and translate it.
      return { ...cardFor(server, person, key, 'Служба поддержки'), service: 'support' };
    },
    connect(person) {
      if (!personByKey(server, key)) admit(server, key, randomHex(64));
      connectPair(server, person, key);
    },
    open(person, { nonce, ciphertext }) {
      try {
        const clear = boxCipher(secretKey, person, nonce).decrypt(ciphertext);
        const packet: unknown = JSON.parse(Buffer.from(clear).toString('utf8'));
        const isSound = isRecord(packet) && packet.from === person && packet.to === key && isRecord(packet.data);
        return isSound ? (packet as unknown as Packet) : undefined;
      } catch {
        return undefined;
      }
    },
    seal(person, packet) {
      const nonce = randomBytes(24);
      const text = JSON.stringify({ v: 1, from: key, to: person, mode: 'vps-relay', ...packet });
      return { nonce, ciphertext: Buffer.from(boxCipher(secretKey, person, nonce).encrypt(Buffer.from(text))) };
    },
  };
}
