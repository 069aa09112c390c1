/*
 * Decides which device of an account to talk to and whether it may be trusted. Cards come from the
 * relay and are held against the pins in the engine's status; a device without pins has to prove
 * itself by answering a question. Questions are stored before they are sent and kept in the pass,
 * so that several steps can share one. Lists, proofs and questions all live on the `AutomaticPass`
 * that is handed around.
 */
import { isRecord } from '@/basics/record-checks';
import { sharedTime } from '@/basics/shared-time';
import { compareTexts } from '@/basics/text-order';
import { hex } from '@/core/crypto/codecs';
import type { SecureDeviceCard } from '@/native/secure-engine/records';
import type { SecureMessagingStatus } from '@/native/secure-messaging';
import { approveSecurePinnedDevice, type SecureDeviceApproval } from '@/secure/protocol/trust/device-approval';
import { parseSecureDeviceCard } from '@/secure/protocol/trust/device-card';
import { parseHandoverChallenge } from '@/secure/protocol/trust/device-handover';
import { demandAutomatic } from './failures';
import type { AutomaticSecureIntent } from './intents';
import { type AutomaticPass, groupOf } from './pass';
import { MOST_PROOFS, type SentChallenge } from './proofs';

const MOST_DEVICES = 10;
const ANSWER_MS = 300_000;

/** The devices of an account as the relay lists them: each has signed its own card. */
export function cardsOf(pass: AutomaticPass, account: string): Promise<readonly SecureDeviceCard[]> {
  // Keeps the promise, not the result, so callers that overlap share one request. A failed one is
  // kept as well and fails for the rest of the pass.
  const known = pass.cards.get(account) ?? readCards(pass, account);
  pass.cards.set(account, known);
  return known;
}

async function readCards(pass: AutomaticPass, account: string): Promise<readonly SecureDeviceCard[]> {
  const reply = await pass.wait(pass.relay.devices(account));
  const listed = isRecord(reply) ? reply.devices : undefined;
  demandAutomatic(Array.isArray(listed) && listed.length <= MOST_DEVICES, 'AUTOMATIC_INVALID_DIRECTORY');
  // One unreadable card, or one of another account, refuses the whole list: leaving it out would
  // hide that the directory is wrong.
  return listed.map(value => {
    const card = readCard(value);
    demandAutomatic(card?.account === account, 'AUTOMATIC_INVALID_DIRECTORY');
    return card;
  });
}

function readCard(value: unknown): SecureDeviceCard | undefined {
  try {
    return parseSecureDeviceCard(value, sharedTime());
  } catch {
    return undefined;
  }
}

/** The device to talk to: the one that is trusted, or the newest of an account that was never met. */
export async function deviceOf(pass: AutomaticPass, account: string): Promise<SecureDeviceCard | undefined> {
  const pins = pinsOf(await pass.still(), account);
  const cards = await cardsOf(pass, account);
  // Without pins the newest card wins, and equal times are settled by the device's name, so the
  // order of the relay's list doesn't matter. The copy keeps `sort` from reordering the shared
  // list.
  if (!pins) {
    return [...cards].sort(
      (one, other) => other.createdAt - one.createdAt || compareTexts(one.device, other.device),
    )[0];
  }
  const trusted = cards.find(card =>
    pins.some(pin => pin.device === card.device && pin.signatureKey === card.signatureKey),
  );
  // Cards without a trusted one among them mean changed keys, and that is an error. An empty list
  // only means that there is no device to talk to now, so undefined is returned.
  demandAutomatic(trusted !== undefined || cards.length === 0, 'AUTOMATIC_PIN_MISMATCH');
  return trusted;
}

export function pinsOf({ authorities }: SecureMessagingStatus, account: string) {
  return authorities.find(({ peer }) => peer === account)?.pins;
}

/** Nothing for a device that has yet to show whose it is. A contact's is asked for that. */
export async function approve(
  pass: AutomaticPass,
  card: SecureDeviceCard,
  intent: AutomaticSecureIntent,
): Promise<SecureDeviceApproval | undefined> {
  const status = await pass.still();
  const { account, accountId, device, signatureKey } = card;
  const contact = pass.contact(account);
  // Pins come first: a device of a known account is judged by them alone, and no new proof can
  // replace them.
  if (pinsOf(status, account)) {
    return approveSecurePinnedDevice(card, contact?.accountId ?? accountId, status, status.instance, sharedTime());
  }
  const proven = pass.proven.get(`${account}:${device}`);
  // The proof has to be for this very card. The same device name with another signature key or
  // account id doesn't count.
  if (proven?.card.signatureKey === signatureKey && proven.card.accountId === accountId) return proven.approval;
  // A contact without a stored account id accepts the card's. One with a different id is not
  // asked, and neither is somebody who is no contact.
  if (contact && (contact.accountId ?? accountId) === accountId) await askForProof(pass, card, intent, 'enroll');
  return undefined;
}

/** Goes out again in every pass: the other device may have missed it. */
export async function askForProof(
  pass: AutomaticPass,
  { account: recipient, device: recipientDevice }: SecureDeviceCard,
  intent: AutomaticSecureIntent,
  mode: SentChallenge['mode'],
): Promise<void> {
  const groupId = groupOf(intent);
  // An open question is sent again with its old nonce, so a late answer to it still fits. The mode
  // isn't compared: a question that is found keeps the one it was begun with.
  const known = pass.asked.find(
    asked =>
      asked.challenge.peer === recipient && asked.recipientDevice === recipientDevice && asked.groupId === groupId,
  );
  const { challenge } = known ?? (await beginChallenge(pass, recipient, recipientDevice, groupId, mode));
  const question = { recipient, recipientDevice, challenge, ...(groupId !== undefined && { groupId }) };
  await pass.wait(pass.client.secureMessagingBootstrapChallenge(question));
}

async function beginChallenge(
  pass: AutomaticPass,
  peer: string,
  recipientDevice: string,
  groupId: string | undefined,
  mode: SentChallenge['mode'],
): Promise<SentChallenge> {
  const { tools, own } = pass;
  const { owner, store, random, proofs } = tools;
  const { instance } = pass.start;
  const begun = mode === 'enroll' ? await pass.wait(store.beginChallenge(owner, instance, peer)) : undefined;
  const createdAt = sharedTime();
  // For `enroll` the engine gives the nonce and the end of its validity. Otherwise 16 random bytes
  // make 32 hex digits, and the question is valid for 300,000 ms, five minutes.
  const { nonce, expires } = begun ?? { nonce: hex(random(16)), expires: createdAt + ANSWER_MS };
  const challenge = parseHandoverChallenge(
    { v: 3, owner, peer, ownerDevice: own.device, nonce, createdAt, expiresAt: expires },
    createdAt,
  );
  const sent: SentChallenge = {
    ...{ instance, recipientDevice, challenge, mode },
    ...(groupId !== undefined && { groupId }),
  };
  // Stored before `askForProof` sends it, so an answer can't arrive for a question this device has
  // no record of. Questions of other instances are dropped on the way and take up no capacity.
  await proofs.change(challenges => {
    const current = challenges.filter(other => other.instance === instance);
    demandAutomatic(current.length < MOST_PROOFS, 'AUTOMATIC_CHALLENGE_CAPACITY');
    return [...current, sent];
  });
  await pass.still();
  // Lets the next chat of the same pass find this question instead of beginning another.
  pass.asked.push(sent);
  return sent;
}
