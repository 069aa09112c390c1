/*
 * Founds a room's group, or enters one through an invitation. Both ways hold a genesis or an
 * admission against the given trust first, and write the fence, the room and the group into the
 * draft only after that. Founding then queues the welcome for the other devices. Joining instead
 * moves the cursor and takes the commits that came along behind the welcome, which need the kept
 * room and group.
 */
import { bytesToHex } from '@noble/ciphers/utils.js';
import { encodeBase64 } from '@/basics/base64';
import { forgetCommits, readKeyPackages } from './commits';
import { ownKeyPackage, ownMember, pinProven, randomId, signed, spendKeyPackage } from './devices';
import { dropGroup, foundGroup, hasMembers, joinGroup, keepGroup, readWire } from './groups';
import { isSameMember, isSamePolicy, readPolicy } from './policies';
import { takeWire } from './receiving';
import type {
  SecureAdmission,
  SecureAttempt,
  SecureChatContext,
  SecureGenesis,
  SecureInitialTrust,
  SecurePolicy,
} from './records';
import { bytesOf, cursorOf, groupFacts, keepRoom, moveCursor, queueJob, raiseFence, roomOf, rooms } from './rooms';
import { admissionBytes, genesisBytes } from './signed-bytes';
import type { Draft } from './state';

/** There is nobody to invite, and the relay wants some wire with the genesis. */
const NO_INVITATION = Uint8Array.of(0);

export async function createRoom(
  draft: Draft,
  founding: { context: SecureChatContext; policy: SecurePolicy; keyPackages: string[] },
  trust: SecureInitialTrust,
): Promise<string> {
  // `foundRoom` makes no such check, so the refusal of a second founding rests on this line.
  if (await draft.get(rooms, trust.room)) throw new Error('SECURE_ROOM_EXISTS');
  const { genesis } = await foundRoom(draft, founding, trust);
  return genesis;
}

/** Founds the group and queues its invitation, in the place of `replaced` where there is one. Gives the signed genesis in base64. */
export async function foundRoom(
  draft: Draft,
  {
    context,
    policy,
    keyPackages,
    attempt,
  }: { context: SecureChatContext; policy: SecurePolicy; keyPackages: string[]; attempt?: SecureAttempt },
  trust: SecureInitialTrust,
  replaced?: string,
) {
  const own = ownMember(draft);
  const unsigned = { v: 3, context, policy, creator: own.device, ...(attempt && { attempt }) } as const;
  const genesis: SecureGenesis = await signed(draft, unsigned, genesisBytes);
  requireAnchor(draft, genesis, trust);
  // Creates the group and commits the others into it in one go. A policy of three devices needs
  // packages for the two others, or `changeGroup` throws SECURE_MEMBERS_MISMATCH.
  const founded = await foundGroup(draft.tools, policy, await ownKeyPackage(draft), readKeyPackages(keyPackages));
  const room = {
    conversation: policy.conversation,
    context,
    ...(attempt && { attempt }),
    ...(await groupFacts(draft.tools, founded.next)),
    leaving: [],
    commits: [],
  };
  await pinProven(draft, trust);
  raiseFence(draft, trust, context);
  keepRoom(draft, room);
  await keepGroup(draft, room.conversation, founded.next);
  const job = await queueJob(
    draft,
    room,
    {
      id: randomId(draft),
      kind: 'welcome',
      wire: founded.welcome ?? NO_INVITATION,
      recipients: policy.members
        .filter(member => member.device !== own.device)
        .map(({ account, device }) => ({ account, device })),
      metadata: { genesis },
    },
    {},
    replaced,
  );
  return { room, job, genesis: encodeBase64(new TextEncoder().encode(JSON.stringify(genesis))) };
}

/** The invitation must lead into exactly the room that was approved, and come from whom the approval names. */
export async function joinRoom(
  draft: Draft,
  invitation: {
    policy: SecurePolicy;
    genesis: SecureGenesis | null;
    admission: SecureAdmission | null;
    /**
     * A welcome message with the commits that followed it, if any, joined on behind.
     */
    welcome: string;
  },
  trust: SecureInitialTrust,
  seq: number,
): Promise<void> {
  const { fences } = draft.status;
  // A repeat must end here, before it asks for a key package that the first run has spent. The
  // same anchor isn't enough: the cursor must have reached `seq` too.
  const isJoined = fences.some(fence => fence.room === trust.room && fence.anchorDigest === trust.anchorDigest);
  // The app ended before it heard of it.
  if (isJoined && cursorOf(draft, trust.room) >= seq) return;

  const wire = bytesOf(invitation.welcome);
  const { message, length } = readWire(wire);
  const anchor = invitation.genesis ?? invitation.admission;
  // `readPolicy` puts members and administrators in order, and `isSamePolicy` compares JSON text,
  // so `invitation.policy` has to come in that order already.
  const policy = readPolicy(anchor?.policy);
  if (!anchor || !policy || !isSamePolicy(policy, invitation.policy) || message?.wireformat !== 'mls_welcome') {
    throw new Error('SECURE_INVITATION_INVALID');
  }
  requireAnchor(draft, { ...anchor, policy }, trust);
  const references = message.welcome.secrets.map(secret => bytesToHex(secret.newMember));
  const own = await spendKeyPackage(draft, references);
  if (!own) throw new Error('SECURE_INVITATION_USED');

  const { group, inviter } = await joinGroup(draft.tools, message.welcome, own);
  const facts = await groupFacts(draft.tools, group);
  const creator = policy.members.find(member => member.device === trust.creatorDevice);
  // Founding commits once, from epoch 0 to 1, so a genesis leads to 1. An admission with
  // `previousEpoch` 6 leads to 7: a device whose room already stands at 7 or later refuses it
  // below, one at 5 goes on.
  const epoch = 'previousEpoch' in anchor ? (anchor as SecureAdmission).previousEpoch + 1 : 1;
  const earlier = await draft.get(rooms, trust.room);
  if (
    bytesToHex(group.groupContext.groupId) !== trust.room ||
    !isSamePolicy(facts.policy, policy) ||
    !hasMembers(group.ratchetTree, policy) ||
    !inviter ||
    !creator ||
    !isSameMember(inviter, creator) ||
    facts.epoch !== epoch ||
    // An old invitation leads back to those who have been taken out since.
    (earlier && earlier.epoch >= epoch)
  ) {
    throw new Error('SECURE_INVITATION_MISMATCH');
  }
  if (earlier) await forgetCommits(draft, earlier);
  dropGroup(draft, trust.room);
  await pinProven(draft, trust);
  raiseFence(draft, trust, anchor.context);
  const attempt = anchor.attempt && { attempt: anchor.attempt };
  keepRoom(draft, {
    conversation: trust.room,
    context: anchor.context,
    ...attempt,
    ...facts,
    leaving: [],
    commits: [],
  });
  await keepGroup(draft, trust.room, group);
  moveCursor(draft, trust.room, seq);
  // The commits that came before the invitation was sent.
  for (let at = length; at < wire.length; ) {
    // With a welcome of 900 bytes in a wire of 1500, the first commit starts at 900; if it takes
    // 350, the next starts at 1250. `readWire` gives length 0 for bytes it can't read, and without
    // the throw `at` would never move on.
    const commit = wire.subarray(at, at + readWire(wire.subarray(at)).length);
    if (commit.length === 0) throw new Error('SECURE_INVITATION_INVALID');
    await takeWire(draft, await roomOf(draft, trust.room), commit, seq);
    at += commit.length;
  }
}

/**
 * The `previousEpoch` key alone tells an admission from a genesis, and so decides which bytes are
 * hashed. The creator's key is looked up in the anchor's policy, so a creator who isn't a member
 * fails as well.
 */
function requireAnchor({ tools }: Draft, anchor: SecureGenesis | SecureAdmission, trust: SecureInitialTrust): void {
  const isAdmission = 'previousEpoch' in anchor;
  const digest = bytesToHex(tools.sha512(isAdmission ? admissionBytes(anchor) : genesisBytes(anchor)));
  const creator = anchor.policy.members.find(member => member.device === trust.creatorDevice);
  if (
    trust.room !== anchor.policy.conversation ||
    trust.anchorKind !== (isAdmission ? 'admission' : 'genesis') ||
    trust.anchorDigest !== digest ||
    anchor.creator !== trust.creatorDevice ||
    creator?.signatureKey !== trust.creatorSignatureKey
  ) {
    throw new Error('SECURE_ANCHOR_MISMATCH');
  }
}
