/*
 * Brings one chat to its secure room. A room that the relay lists is entered; without one, the
 * first administrator's device founds it, and other devices ask that one to look. Each path
 * collects cards and approvals of the people's devices, and returns quietly while something is
 * missing. What contradicts the chat throws instead. Just before a room is founded or entered, the
 * intent is read again, since people may have changed the chat during the waiting.
 */
import { isRecord } from '@/basics/record-checks';
import { sharedTime } from '@/basics/shared-time';
import type { SecureDeviceCard, SecureGenesis, SecurePolicy } from '@/native/secure-engine/records';
import type { SecureStreamItem } from '@/secure/protocol/coordinator/contracts';
import { readMetadata } from '@/secure/protocol/coordinator/core';
import { isSameRecord } from '@/secure/protocol/journals/profile-records';
import { secureConversationId } from '@/secure/protocol/trust/chat-context';
import type { SecureDeviceApproval } from '@/secure/protocol/trust/device-approval';
import {
  approveAutomaticReceivedSecureGenesis,
  approveAutomaticSecureGenesis,
} from '@/secure/protocol/trust/genesis-approval';
import { parseSecurePolicy } from '@/secure/protocol/trust/policy';
import { secureLocalRoomLimitError } from '@/secure/protocol/trust/room-limit';
import { approve, askForProof, cardsOf, deviceOf, pinsOf } from './devices';
import { demandAutomatic } from './failures';
import type { AutomaticSecureIntent } from './intents';
import { type AutomaticPass, isSecure } from './pass';

/** Founds the chat's room, enters it, or asks the device that is to found it. What lacks something waits for a later pass. */
export async function lookAfterChat(
  pass: AutomaticPass,
  intent: AutomaticSecureIntent,
  isWanted: boolean,
): Promise<void> {
  if (isSecure(await pass.still(), intent)) return;
  if ((await pass.freeRooms()) === 0) {
    // Running out of rooms is an error just for a chat that somebody wants now; others are passed
    // over in silence.
    if (isWanted) throw secureLocalRoomLimitError();
    return;
  }
  const id = secureConversationId(intent.context);
  // A room counts only while this device hasn't left it.
  const room = pass.start.rooms.find(listed => listed.id === id && listed.leftSeq === null);
  // Administrators are in ascending order, so all devices with the same list pick the same
  // founder, and two don't each found a room. An empty list gives undefined, and nothing happens.
  const [founder] = intent.administrators;
  if (room) await join(pass, intent, room.genesis);
  else if (founder === pass.tools.owner) await create(pass, intent);
  else if (founder !== undefined) await wake(pass, intent, founder);
}

async function create(pass: AutomaticPass, intent: AutomaticSecureIntent): Promise<void> {
  const { context, accounts, administrators, createAuthorized } = intent;
  // Stands before anybody is asked, so a group that its user hasn't authorized on this device
  // sends out no questions.
  demandAutomatic(context.kind === 'peer' || createAuthorized === true, 'AUTOMATIC_GROUP_CREATION_NOT_AUTHORIZED');
  const others = accounts.filter(account => account !== pass.tools.owner);
  const cards: SecureDeviceCard[] = [];
  const approvals: SecureDeviceApproval[] = [];
  // All are asked at once: each answers when they come online.
  for (const account of others) {
    const card = await deviceOf(pass, account);
    const approval = card && (await approve(pass, card, intent));
    // Goes on to the next account instead of returning, so one missing device doesn't hold up the
    // questions to the others.
    if (!approval) continue;
    cards.push(card);
    approvals.push(approval);
  }
  // A room is founded with everybody or not at all: with three others and two approvals, this
  // waits.
  if (cards.length < others.length) return;

  const { own } = pass;
  const members = [own, ...cards.map(({ account, device, signatureKey }) => ({ account, device, signatureKey }))];
  const policy: SecurePolicy = {
    conversation: secureConversationId(context),
    revision: 1,
    members,
    administrators: members.filter(({ account }) => administrators.includes(account)).map(({ device }) => device),
  };
  const status = await pass.still();
  const approval = approveAutomaticSecureGenesis(context, policy, own.device, approvals, own, status);
  await pass.requireSameIntent(intent);
  await pass.start.session.coordinator.create(approval, cards, sharedTime());
  // Keeps the pass's count right without asking again: with two free rooms, the second one founded
  // or entered brings it to 0. It follows create, so a failure there costs no room.
  pass.takeRoom();
  await pass.still();
}

async function join(pass: AutomaticPass, intent: AutomaticSecureIntent, founded: unknown): Promise<void> {
  const { context } = intent;
  const policy = parseSecurePolicy(isRecord(founded) && founded.policy);
  const genesis = founded as SecureGenesis;
  const creator = requireSamePeople(policy, genesis.creator, intent);
  // Both the device and its signature key must match, so a card with the same device but another
  // key isn't taken for the founder's.
  const card = (await cardsOf(pass, creator.account)).find(
    ({ device, signatureKey }) => device === creator.device && signatureKey === creator.signatureKey,
  );
  const approval = card && (await approve(pass, card, intent));
  if (!approval) return;
  const status = await pass.still();
  const trusted = approveAutomaticReceivedSecureGenesis(genesis, context, approval, pass.own, status);

  const stream = await pass.wait(pass.relay.stream(policy.conversation, pass.own.device, 0));
  const items = isRecord(stream) && Array.isArray(stream.items) ? (stream.items as SecureStreamItem[]) : [];
  const welcome = items.find(({ kind, metadata }) => kind === 'welcome' && metadata);
  // The room may be listed before its invitation has come; a later pass looks again from the start
  // of the stream.
  if (!welcome) return;
  const invitation = readMetadata(welcome.metadata);
  // The relay's listing and the invitation must tell of the same founding. An invitation with an
  // admission isn't accepted on this path.
  demandAutomatic(
    !invitation.admission && invitation.genesis !== undefined && isSameRecord(invitation.genesis, genesis),
    'AUTOMATIC_INVITATION_MISMATCH',
  );
  await pass.requireSameIntent(intent);
  await pass.start.session.coordinator.join(trusted, welcome);
  pass.takeRoom();
  await pass.still();
}

/** Gives the founder's device when the room has exactly the people of the chat, in their roles. */
function requireSamePeople({ members, administrators }: SecurePolicy, founder: string, intent: AutomaticSecureIntent) {
  // An account may have several devices, so each is counted once: B, A, A becomes "A,B". Sorting
  // makes this comparable with the intent's lists, which are sorted in the same way.
  const accountsOf = (devices: typeof members) => [...new Set(devices.map(({ account }) => account))].sort().join();
  demandAutomatic(accountsOf(members) === intent.accounts.join(), 'AUTOMATIC_ROSTER_MISMATCH');
  const creator = members.find(({ device }) => device === founder);
  demandAutomatic(
    creator !== undefined && intent.administrators.includes(creator.account),
    'AUTOMATIC_CREATOR_MISMATCH',
  );
  // The accounts behind the leading devices must be exactly the chat's administrators: one too
  // many fails just as one too few does.
  const leading = members.filter(({ device }) => administrators.includes(device));
  demandAutomatic(accountsOf(leading) === intent.administrators.join(), 'AUTOMATIC_ROLES_MISMATCH');
  return creator;
}

/** Makes the device that is to found the room look after the chat. */
async function wake(pass: AutomaticPass, intent: AutomaticSecureIntent, founder: string): Promise<void> {
  const card = await deviceOf(pass, founder);
  if (!card) return;
  await approve(pass, card, intent);
  // What approve returns doesn't matter here. The founder is woken only if the engine has pins for
  // that account by now; otherwise this ends without the request.
  if (pinsOf(await pass.still(), founder)) await askForProof(pass, card, intent, 'wake');
}
