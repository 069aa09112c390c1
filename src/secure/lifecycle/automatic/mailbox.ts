/*
 * Handles what devices send each other through the server to show whose they are. A question from
 * another device is checked, answered with a sealed handover, and its chat marked as due. An
 * answer to this device's own question is matched with that question, opened and kept in
 * pass.proven, which marks chats as due, too. Once the engine's status pins the proven device and
 * fences the chat, the question is dropped at the server, in the journal and in pass.asked.
 */
import { isRecord, type UnknownRecord } from '@/basics/record-checks';
import { sharedTime } from '@/basics/shared-time';
import { type SealedBox, seal } from '@/core/crypto/sealed-packets';
import type { SecureMessagingStatus } from '@/native/secure-messaging';
import { secureContextKey } from '@/secure/protocol/trust/chat-context';
import {
  type HandoverChallenge,
  openSecureDeviceHandover,
  parseHandoverChallenge,
  secureHandoverPacket,
} from '@/secure/protocol/trust/device-handover';
import { pinsOf } from './devices';
import { demandAutomatic } from './failures';
import { type AutomaticPass, isSecure } from './pass';
import { MOST_PROOFS, type SentChallenge } from './proofs';

/** What waits at the server for a device: questions of others, and answers to its own. */
export type ProofMailbox = {
  readonly challenges: readonly UnknownRecord[];
  readonly handovers: readonly UnknownRecord[];
};

export function readMailbox(reply: unknown): ProofMailbox {
  const { challenges, handovers } = isRecord(reply) ? reply : {};
  // The limit holds for both lists together: 100 challenges and 28 handovers pass, one more of
  // either fails. A reply that isn't a record leaves both undefined and fails here, too.
  demandAutomatic(
    Array.isArray(challenges) &&
      Array.isArray(handovers) &&
      challenges.length + handovers.length <= MOST_PROOFS &&
      [...challenges, ...handovers].every(isRecord),
    'AUTOMATIC_INVALID_MAILBOX',
  );
  return { challenges, handovers };
}

/** Shows another device that this one is the owner's, and looks after the chat that it asks for. */
export async function answerChallenge(pass: AutomaticPass, item: UnknownRecord): Promise<void> {
  const { owner, proofs, random } = pass.tools;
  const now = sharedTime();
  const challenge = soundChallenge(item.challenge, now);
  if (!challenge) {
    // Checked first, so that a pass whose engine or device has changed throws here instead of
    // adding to the journal of rejections.
    await pass.still();
    await proofs.reject(item, 'invalid-challenge');
    return;
  }
  const { owner: asking, nonce, peer } = challenge;
  if (item.recipient !== owner || item.recipientDevice !== pass.own.device || peer !== owner) return;
  const intent = pass.intentWith(asking, item.groupId);
  // A chat that is secure already needs no free room, so its questions are answered even when none
  // is left. For other chats the question then gets no answer.
  if (!intent || (!isSecure(await pass.still(), intent) && (await pass.freeRooms()) === 0)) return;
  const { identity, card } = pass.start;
  // The answer is in the journal before it is sent. If sending fails, asking the same again before
  // it expires gets the same box, not one sealed anew.
  const box = await pass.wait(
    proofs.answer(item, challenge, () => seal(secureHandoverPacket(identity, challenge, card, now), identity, random)),
  );
  await pass.wait(pass.client.secureMessagingBootstrapHandover(asking, nonce, box));
  pass.due.add(secureContextKey(intent.context));
}

function soundChallenge(value: unknown, now: number): HandoverChallenge | undefined {
  try {
    return parseHandoverChallenge(value, now);
  } catch {
    return undefined;
  }
}

/** Takes an answer as the proof of a contact's device. */
export async function acceptHandover(pass: AutomaticPass, item: UnknownRecord): Promise<void> {
  const { nonce } = isRecord(item.challenge) ? item.challenge : {};
  const asked = pass.asked.find(({ challenge }) => challenge.nonce === nonce);
  // The nonce only finds the question; the rest must match it in full, and JSON.stringify makes
  // the order of keys count, too. An answer that fits no question is left alone, without a
  // rejection.
  if (
    !asked ||
    asked.recipientDevice !== item.recipientDevice ||
    asked.groupId !== item.groupId ||
    asked.challenge.peer !== item.recipient ||
    JSON.stringify(asked.challenge) !== JSON.stringify(item.challenge)
  ) {
    return;
  }
  const contact = pass.contact(asked.challenge.peer);
  if (!contact) return;
  try {
    const { identity, instance } = pass.start;
    const { card, approval } = openSecureDeviceHandover({
      ...{ identity, existingContact: contact, now: sharedTime(), challenge: asked.challenge },
      ...{ box: item.box as SealedBox, installInstance: instance, ownDevice: pass.own.device },
      ...{ alreadyActivated: false, challengeAlreadyConsumed: false },
    });
    if (card.device !== asked.recipientDevice) throw new Error('AUTOMATIC_DEVICE_MISMATCH');
    pass.proven.set(`${card.account}:${card.device}`, { card, approval, nonce: asked.challenge.nonce });
    // Their own chat, too: from then on the device is trusted, and a group needn't find all of its members online at once.
    for (const groupId of [asked.groupId, undefined]) {
      const intent = pass.intentWith(card.account, groupId);
      if (intent) pass.due.add(secureContextKey(intent.context));
    }
  } catch {
    // If the engine has changed, this throws and the question stays. Otherwise the failure is put
    // down to the answer, which is journalled before its question is forgotten.
    await pass.still();
    await pass.tools.proofs.reject(item, 'invalid-handover');
    await forget(pass, asked);
  }
}

/** Drops answers that have done their work: the engine trusts the device by now. */
export async function acknowledgeHandovers(pass: AutomaticPass, status: SecureMessagingStatus): Promise<void> {
  for (const { card, nonce } of pass.proven.values()) {
    const asked = pass.asked.find(({ challenge }) => challenge.nonce === nonce);
    const intent = asked && pass.intentWith(card.account, asked.groupId);
    const isTrusted = pinsOf(status, card.account)?.some(
      pin => pin.device === card.device && pin.signatureKey === card.signatureKey,
    );
    if (asked && intent && isTrusted && isSecure(status, intent)) await forget(pass, asked);
  }
}

async function forget(pass: AutomaticPass, { challenge }: SentChallenge): Promise<void> {
  const { owner, proofs } = pass.tools;
  const isOther = (sent: SentChallenge) => sent.challenge.nonce !== challenge.nonce;
  // The server is told first: if that fails, the question is still in the journal and in
  // pass.asked, so its nonce isn't lost and it can be dropped another time.
  await pass.wait(pass.client.secureMessagingBootstrapAck(owner, challenge.nonce, 'handover'));
  await proofs.change(challenges => challenges.filter(isOther));
  await pass.still();
  pass.asked = pass.asked.filter(isOther);
}
