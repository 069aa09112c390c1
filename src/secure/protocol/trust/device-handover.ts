/*
 * Carries out the exchange in which a known contact answers a challenge with the card of their
 * device. Both sides read the challenge through `parseHandoverChallenge`: the answering side puts
 * it in a packet beside its own card, and the asking side opens the box, checks that its own
 * challenge came back and turns the card into a 'continuity' approval. No state is kept here, so
 * the time and whether a challenge has been used come in as arguments.
 */
import { isExactRecord, isIdentifier, isIntegerWithin } from '@/basics/record-checks';
import type { Identity } from '@/core/crypto/identity';
import { open, type PeerPacket, type SealedBox } from '@/core/crypto/sealed-packets';
import type { Contact } from '@/model/contacts/contact-record';
import type { SecureDeviceCard } from '@/native/secure-engine/records';
import { approveDevice, type SecureDeviceApproval } from './device-approval';
import { parseSecureDeviceCard } from './device-card';
import { requireTrust } from './trust-failure';

/** Asks one contact to show, with the key that the owner knows them by, which device is theirs. */
export type HandoverChallenge = {
  v: 3;
  owner: string;
  peer: string;
  ownerDevice: string;
  nonce: string;
  createdAt: number;
  expiresAt: number;
};

const CLOCK_SKEW = 60_000;
const LONGEST_WAIT = 300_000;

/**
 * The expiry has to lie after both `now` and `createdAt`, so a challenge that has run out is
 * refused on either side. With `now` at 1,000,000, `createdAt` may reach 1,060,000; the bounds for
 * `expiresAt` are then 1,060,001 and 1,360,000.
 */
export function parseHandoverChallenge(value: unknown, now: number): HandoverChallenge {
  requireTrust(
    isExactRecord(value, ['v', 'owner', 'peer', 'ownerDevice', 'nonce', 'createdAt', 'expiresAt']) &&
      value.v === 3 &&
      isIdentifier(value.owner, 64) &&
      isIdentifier(value.peer, 64) &&
      value.owner !== value.peer &&
      isIdentifier(value.ownerDevice, 32) &&
      isIdentifier(value.nonce, 32) &&
      isIntegerWithin(now, 1) &&
      isIntegerWithin(value.createdAt, 1, now + CLOCK_SKEW) &&
      isIntegerWithin(value.expiresAt, Math.max(now, value.createdAt) + 1, value.createdAt + LONGEST_WAIT),
  );
  const { owner, peer, ownerDevice, nonce, createdAt, expiresAt } = value as HandoverChallenge;
  // Rebuilt with a fixed key order, which the comparison by JSON text in
  // `openSecureDeviceHandover` depends on.
  return { v: 3, owner, peer, ownerDevice, nonce, createdAt, expiresAt };
}

/** The answer to a challenge, to be sealed for its owner. */
export function secureHandoverPacket(
  identity: Pick<Identity, 'publicKey'>,
  challenge: unknown,
  card: unknown,
  time: number,
): PeerPacket {
  const asked = parseHandoverChallenge(challenge, time);
  const own = parseSecureDeviceCard(card, time);
  // The challenge must be meant for this identity and the card must belong to it, or the answer
  // would vouch for another account's device.
  requireTrust(asked.peer === identity.publicKey && own.account === identity.publicKey);
  return {
    v: 1,
    id: asked.nonce,
    from: identity.publicKey,
    to: asked.owner,
    mode: 'vps-relay',
    time,
    type: 'receipt',
    data: { secureProtocol: 3, operation: 'device-handover', challenge: asked, card: own },
  };
}

export type HandoverAnswer = {
  identity: Identity;
  existingContact: Pick<Contact, 'publicKey' | 'accountId'>;
  now: number;
  /** As it was sent. */
  challenge: unknown;
  box: SealedBox;
  installInstance: string;
  ownDevice: string;
  alreadyActivated: boolean;
  challengeAlreadyConsumed: boolean;
};

/** The contact's device, when the answer is theirs. Whoever calls this takes each challenge once. */
export function openSecureDeviceHandover(answer: HandoverAnswer): {
  card: SecureDeviceCard;
  approval: SecureDeviceApproval;
} {
  const { identity, existingContact: contact, now, installInstance } = answer;
  const challenge = parseHandoverChallenge(answer.challenge, now);
  // These checks need local values only, so a used or foreign challenge is refused before the box
  // is opened.
  requireTrust(
    !answer.alreadyActivated &&
      !answer.challengeAlreadyConsumed &&
      challenge.ownerDevice === answer.ownDevice &&
      challenge.owner === identity.publicKey &&
      challenge.peer === contact.publicKey,
  );
  // The key passed here is the one already held for the contact, not one read from the answer.
  const { type, mode, id, data } = open(answer.box, identity, contact.publicKey);
  // The whole challenge has to come back, not just its nonce, so changed times or a changed
  // `ownerDevice` are refused as well.
  requireTrust(
    type === 'receipt' &&
      mode === 'vps-relay' &&
      id === challenge.nonce &&
      isExactRecord(data, ['secureProtocol', 'operation', 'challenge', 'card']) &&
      data.secureProtocol === 3 &&
      data.operation === 'device-handover' &&
      JSON.stringify(parseHandoverChallenge(data.challenge, now)) === JSON.stringify(challenge),
  );
  const card = parseSecureDeviceCard(data.card, now);
  // A contact without an `accountId` passes the second test, because the card's value is then
  // compared with itself. A known one has to match.
  requireTrust(card.account === contact.publicKey && (contact.accountId ?? card.accountId) === card.accountId);
  return { card, approval: approveDevice(card, installInstance, now, 'continuity', challenge.nonce) };
}
