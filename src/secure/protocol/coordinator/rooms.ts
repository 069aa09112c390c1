/*
 * Brings this device into a room, either by founding it or by accepting an invitation, and holds
 * the checks that other changes of rooms share. Both ways go through the same steps: match the
 * approval, check the ordinary chats, get the relay ready, check the chats again, and only then
 * let the engine act on the state of that second check. The initial trust handed to the engine
 * comes from the approval, not from what the relay delivers.
 */
import { isHex, isIntegerWithin, isRecord } from '@/basics/record-checks';
import { isSameMember } from '@/native/secure-engine/policies';
import type {
  SecureChatContext,
  SecureDeviceCard,
  SecureGenesis,
  SecureInitialTrust,
  SecureMember,
} from '@/native/secure-engine/records';
import type { SecureAdmissionApproval } from '../trust/admission-approval';
import { parseSecureDeviceCard } from '../trust/device-card';
import { secureAdmissionFingerprint } from '../trust/genesis';
import { assertTrustedSecureGenesis, type SecureGenesisApproval, verifySecureGenesis } from '../trust/genesis-approval';
import { secureInitialTrust } from '../trust/initial-trust';
import { SECURE_LOCAL_ROOM_CAPACITY, secureLocalRoomLimitError } from '../trust/room-limit';
import type { SecureMigrationCheck, SecureStreamItem } from './contracts';
import { type CoordinatorCore, decodeJSON, isSequence, readMetadata } from './core';
import { demand, SecureConversationError } from './error';
import { flushLocked } from './flush';
import { claimFor, replenishLocked } from './key-packages';

const MOST_CARDS = 100;

/** Founds the room that was approved, and invites its members. Repeated with the same approval it only sends what waits. */
export async function createRoom(
  core: CoordinatorCore,
  approval: SecureGenesisApproval,
  cards: readonly SecureDeviceCard[],
  now: number,
): Promise<void> {
  requireMain(core);
  const status = await core.device();
  const { device, instance, fences } = status;
  const { context, digest } = approval;
  const policy = assertTrustedSecureGenesis(approval, context, instance);
  const { conversation } = policy;
  demand(approval.creator === device.device, 'SECURE_CREATOR_MISMATCH');
  // The fence must carry the digest of this very approval. The same room founded by another
  // approval doesn't count as a repetition.
  const isFounded = fences.some(
    fence => fence.room === conversation && fence.anchorKind === 'genesis' && fence.anchorDigest === digest,
  );
  if ((await hasRoom(core, conversation)) && isFounded) {
    await flushLocked(core);
    core.assertDeliveryReady(conversation);
    return;
  }
  // This device founds the room itself, so it needs neither a card nor a key package of its own.
  const others = policy.members.filter(member => member.device !== device.device);
  validateCards(cards, others, now);

  await checkOrdinaryChats(core, context);
  // The relay has to be ready for this room before key packages are claimed for it.
  requirePrepared(await core.relay.prepareMigration(device.device, context, policy), conversation);
  core.assertOpen();
  const keyPackages = await claimFor(core, status, 'create', { digest, context, policy }, others, now);
  // The relay and the claim took time, so the ordinary chats are checked once more, and the engine
  // gets the newer result.
  const state = unchanged(core, await checkOrdinaryChats(core, context), instance);
  const operation = { op: 'create', conversation, context, policy, keyPackages } as const;
  const { genesis } = await core.executeAt(state, operation, { trust: secureInitialTrust(approval) });
  // What the engine has made is held against the approval before anything is flushed by this call.
  verifySecureGenesis(decodeJSON(genesis) as SecureGenesis, approval, instance);

  await flushLocked(core);
  core.assertDeliveryReady(conversation);
  // Counting starts only when the room can deliver. If the flush fails, the room stays founded,
  // and a repeated call takes the short way above.
  core.updateCounts.set(conversation, 0);
}

/** Enters the room of an invitation, which must be exactly the approved one. */
export async function joinRoom(
  core: CoordinatorCore,
  approval: SecureGenesisApproval | SecureAdmissionApproval,
  welcome: SecureStreamItem,
  previousAnchor?: string,
): Promise<void> {
  requireMain(core);
  const { device, instance } = await core.device();
  // The sequence number is needed as the position of the join and for the acknowledgement.
  demand(welcome.kind === 'welcome' && isSequence(welcome.seq) && !!welcome.metadata, 'SECURE_INVALID_INVITATION');
  const { genesis = null, admission = null } = readMetadata(welcome.metadata);
  const trust = secureInitialTrust(approval, previousAnchor);
  const { room } = trust;
  // Exactly one of the two has to be there: a genesis for a room joined from its start, an
  // admission for one entered later. Both or neither is refused.
  demand((genesis === null) !== (admission === null), 'SECURE_INVALID_INVITATION');
  if (genesis) verifySecureGenesis(genesis, approval, instance);
  else requireApproved(secureAdmissionFingerprint(admission), trust);
  // Called for its limit alone: a new room at full capacity fails before the relay activates
  // anything.
  await hasRoom(core, room);

  const { context, policy } = approval;
  await checkOrdinaryChats(core, context);
  requirePrepared(await core.relay.activateMigration(device.device, context, policy), room);
  core.assertOpen();
  const state = unchanged(core, await checkOrdinaryChats(core, context), instance);
  const position = { room, seq: welcome.seq };
  const invitation = { conversation: room, policy, genesis, admission, welcome: welcome.payload };
  await core.executeAt(state, { op: 'join', ...invitation }, { trust, position });

  await core.drainArchiveLocked();
  // Comes after the join and the archive, so that a failure before this point leaves the
  // invitation unacknowledged at the relay.
  await core.relay.acknowledge(room, device.device, welcome.seq);
  core.assertOpen();
  core.updateCounts.set(room, 0);
  // A failure to supply new packages doesn't undo the join, which is complete by now.
  await replenishLocked(core).catch(() => core.assertOpen());
}

/**
 * Everything that changes rooms by approval starts with this, so a deferred core is refused before
 * it has read or sent anything.
 */
export function requireMain({ isDeferred }: CoordinatorCore): void {
  demand(!isDeferred, 'SECURE_OPEN_MAIN_FOR_VERIFICATION');
}

function requireApproved(digest: string, { anchorKind, anchorDigest }: SecureInitialTrust): void {
  demand(anchorKind === 'admission' && anchorDigest === digest, 'SECURE_CONTEXT_MISMATCH');
}

/** Fails when the room is new and there is no place for it. */
async function hasRoom(core: CoordinatorCore, conversation: string): Promise<boolean> {
  const rooms = await core.groups();
  const isThere = rooms.some(room => room.conversation === conversation);
  // A room that is already there passes even at full capacity, so repeating a call isn't blocked
  // by the limit.
  if (!isThere && rooms.length >= SECURE_LOCAL_ROOM_CAPACITY) throw secureLocalRoomLimitError();
  return isThere;
}

/** Each member has exactly one card, by which its device signs for itself. */
export function validateCards(cards: readonly SecureDeviceCard[], members: readonly SecureMember[], now: number): void {
  demand(cards.length <= MOST_CARDS, 'SECURE_PACKAGE_MISMATCH');
  const checked = cards.map(card => parseSecureDeviceCard(card, now));
  // A member with no card fails, and so does one with two. Cards of devices outside the list are
  // parsed too but otherwise don't matter, and an empty list of members is always covered.
  const isCovered = (member: SecureMember) => checked.filter(card => isSameMember(card, member)).length === 1;
  demand(members.every(isCovered), 'SECURE_PACKAGE_MISMATCH');
}

async function checkOrdinaryChats(core: CoordinatorCore, context: SecureChatContext): Promise<SecureMigrationCheck> {
  const { beforeMigration } = core.archive;
  // Without a check by the archive no room is founded or joined. Its absence is an error, not a
  // consent.
  if (!beforeMigration) throw new SecureConversationError('SECURE_MIGRATION_CHECK_REQUIRED');
  const check = await beforeMigration(context);
  core.assertOpen();
  return check;
}

function unchanged(core: CoordinatorCore, check: SecureMigrationCheck, instance: string): SecureMigrationCheck {
  // The result must belong to this owner and to the instance read at the start. If the device got
  // a new instance in between, the approval was checked for the old one, and the operation must
  // not go ahead.
  const isSame = check.owner === core.owner && check.instance === instance && isIntegerWithin(check.revision, 0);
  demand(isSame, 'SECURE_MIGRATION_CHECK_CHANGED');
  return check;
}

function requirePrepared(reply: unknown, room: string): void {
  // A ready answer for another room, or one without a preparation of 64 hex digits, counts as not
  // prepared.
  const isReady = isRecord(reply) && reply.ready === true && reply.room === room && isHex(reply.preparation, 64);
  demand(isReady, 'SECURE_MIGRATION_NOT_PREPARED');
}
