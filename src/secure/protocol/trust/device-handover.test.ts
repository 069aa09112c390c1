/*
 * Plays a handover between two identities: Anna's challenge, Boris's sealed answer carrying his
 * phone's card, and the opening on Anna's side. The helpers build a valid exchange, and each case
 * replaces one part of it.
 */
import { expect, test } from 'vitest';
import { makeIdentity } from '@/core/crypto/identity';
import { type PeerPacket, seal } from '@/core/crypto/sealed-packets';
import { randomBytes } from '@/platform/random';
import { type HandoverAnswer, openSecureDeviceHandover, secureHandoverPacket } from './device-handover';
import { NOW, TestDevice } from './trusted-device.fixture';

const REFUSED = 'Не удалось подтвердить защиту переписки. Данные сохранены.';
const [anna, boris] = [makeIdentity(randomBytes), makeIdentity(randomBytes)] as const;
/**
 * The card's account is Boris's public key, which ties the phone to the contact.
 */
const phone = new TestDevice(boris.publicKey, 1);
const challenge = {
  v: 3,
  owner: anna.publicKey,
  peer: boris.publicKey,
  ownerDevice: 'a'.repeat(32),
  nonce: 'b'.repeat(32),
  createdAt: NOW,
  expiresAt: NOW + 300_000,
} as const;

/**
 * The changes are laid over the packet after `secureHandoverPacket` has made its checks but before
 * sealing, so a bad packet can still arrive in a genuine envelope.
 */
function answerOf(changes: Partial<PeerPacket> = {}, sealer = boris) {
  return seal({ ...secureHandoverPacket(boris, challenge, phone.card(), NOW), ...changes }, sealer, randomBytes);
}

function openAnswer(changes: Partial<HandoverAnswer> = {}) {
  return openSecureDeviceHandover({
    identity: anna,
    existingContact: { publicKey: boris.publicKey, accountId: phone.accountId },
    now: NOW + 1,
    challenge,
    box: answerOf(),
    installInstance: 'f'.repeat(32),
    ownDevice: challenge.ownerDevice,
    alreadyActivated: false,
    challengeAlreadyConsumed: false,
    ...changes,
  });
}

test('a contact shows which device is theirs, with the key that they are known by', () => {
  const { card, approval } = openAnswer();
  expect(card).toEqual(phone.card());
  expect(approval).toMatchObject({ method: 'continuity', challenge: challenge.nonce, device: phone.member.device });
  // Without a known account id, the one on the card is accepted.
  expect(openAnswer({ existingContact: { publicKey: boris.publicKey } }).card.accountId).toBe(phone.accountId);
});

const { data } = secureHandoverPacket(boris, challenge, phone.card(), NOW);
const stranger = new TestDevice('7'.repeat(64), 2);

// The times sit right at the limits: at `expiresAt` it is already too late, 60,001 ms before
// creation is too early, and a life of 300,001 ms is one too long.
test.each<Partial<HandoverAnswer>>([
  { alreadyActivated: true },
  { challengeAlreadyConsumed: true },
  { ownDevice: 'c'.repeat(32) },
  { now: challenge.expiresAt },
  { now: NOW - 60_001 },
  { challenge: { ...challenge, expiresAt: NOW + 300_001 } },
  { challenge: { ...challenge, nonce: 'c'.repeat(32) } },
  { existingContact: { publicKey: boris.publicKey, accountId: 'c'.repeat(32) } },
  { box: answerOf({ id: 'c'.repeat(32) }) },
  { box: answerOf({ type: 'text' }) },
  { box: answerOf({ data: { ...data, more: 1 } }) },
  { box: answerOf({ data: { ...data, challenge: { ...challenge, expiresAt: NOW + 299_999 } } }) },
  { box: answerOf({ data: { ...data, card: stranger.card() } }) },
])('any other answer approves nothing (%#)', changes => {
  expect(() => openAnswer(changes)).toThrow(REFUSED);
});

test('nobody answers for somebody else', () => {
  // The phone's card names Boris's account and the stranger's names another, so neither sender may
  // present it.
  expect(() => secureHandoverPacket(anna, challenge, phone.card(), NOW)).toThrow(REFUSED);
  expect(() => secureHandoverPacket(boris, challenge, stranger.card(), NOW)).toThrow(REFUSED);
  // Anna seals a packet that claims to come from her, and it fails with the envelope's message,
  // not with `REFUSED`.
  const fake = answerOf({ from: anna.publicKey, to: boris.publicKey }, anna);
  expect(() => openAnswer({ box: fake })).toThrow('Неверное содержимое конверта.');
});
