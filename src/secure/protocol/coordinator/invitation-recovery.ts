/*
 * Replaces a room's founding invitation that is still waiting in the engine, in two calls with an
 * approval between them. The first flushes the outbox and, if the invitation is still there, has
 * the engine begin a replacement. The second reads that replacement back from the room's state,
 * compares it with the approval, gets a grant from the relay, claims key packages and has the
 * engine found the room again. The old genesis, wire id and digest are matched in both calls, so a
 * changed source stops the second.
 */
import type {
  SecureDeviceCard,
  SecureGenesis,
  SecureInvitationReplacement,
  SecureRecoverableSend,
} from '@/native/secure-engine/records';
import { parseSecureInvitationGrant, parseSecureInvitationReplacement } from '../records/recovery-records';
import { secureGenesisFingerprint } from '../trust/genesis';
import { assertTrustedSecureGenesis, type SecureGenesisApproval, verifySecureGenesis } from '../trust/genesis-approval';
import { secureInitialTrust } from '../trust/initial-trust';
import { type CoordinatorCore, decodeJSON, readMetadata } from './core';
import { demand, SecureConversationError } from './error';
import { flushLocked } from './flush';
import { claimFor, nextClaimId } from './key-packages';
import { validateCards } from './rooms';
import { openMainForRecovery, recoverableLocked, recoveryGuard } from './send-recovery';

/** Begins to replace an invitation that never got to the relay. Nothing when the room has none. */
export async function prepareInvitationRecovery(
  core: CoordinatorCore,
  conversation: string,
): Promise<SecureInvitationReplacement | undefined> {
  requireReplacing(core);
  // The flush may still deliver the invitation. It is then no longer found below, and there is
  // nothing to replace.
  await flushLocked(core);
  const entry = (await recoverableLocked(core, conversation)).find(isFounding);
  if (!entry) return undefined;
  const { job, wireDigest: oldWireDigest } = entry;
  const oldGenesis = readMetadata(job.metadata).genesis!;
  const room = await core.room(conversation);
  const { device } = await core.device();
  demand(room !== undefined && oldGenesis.creator === device.device, 'SECURE_UNPUBLISHED_CREATOR_REQUIRED');
  const oldAnchor = secureGenesisFingerprint(oldGenesis);
  // A replacement that was begun before keeps its id, so calling this twice asks the engine for
  // the same one. Only the first call draws a new id.
  const id = room.replacement?.id ?? (await nextClaimId(core, oldAnchor));
  const state = await core.executeAt(
    await core.device(),
    { op: 'prepare_replace_unpublished', conversation, id, oldGenesis, oldWireId: job.id, oldWireDigest },
    { guard: recoveryGuard(entry, id, room) },
  );
  const replacement = parseSecureInvitationReplacement(state.replacement);
  core.assertOpen();
  demand(
    replacement.oldAnchor === oldAnchor &&
      replacement.device === device.device &&
      replacement.account === core.owner &&
      replacement.oldWireDigest === oldWireDigest &&
      replacement.id === id,
    'SECURE_INVALID_RECOVERY',
  );
  return replacement;
}

/** Founds the room anew, as approved for the replacement that was begun. */
export async function replaceInvitation(
  core: CoordinatorCore,
  approval: SecureGenesisApproval,
  cards: readonly SecureDeviceCard[],
  now: number,
): Promise<void> {
  requireReplacing(core);
  const status = await core.device();
  const { device, instance } = status;
  const { context, digest } = approval;
  const policy = assertTrustedSecureGenesis(approval, context, instance);
  const { conversation } = policy;
  const room = await core.room(conversation);
  const replacement = room?.replacement;
  demand(
    replacement !== undefined && isSame(approval.attempt, replacement.attempt) && approval.creator === device.device,
    'SECURE_INVITATION_REVIEW_CHANGED',
  );
  const { id, oldAnchor, oldWireId, oldWireDigest, attempt, policyDigest } = replacement;
  // Id and digest must both fit, so the replacement can't be applied to another wire that waits in
  // the same room.
  const entry = (await recoverableLocked(core, conversation)).find(
    ({ job, wireDigest }) => job.id === oldWireId && wireDigest === oldWireDigest,
  );
  const oldGenesis = readMetadata(entry?.job.metadata).genesis;
  if (!entry || !oldGenesis) throw new SecureConversationError('SECURE_RECOVERY_SOURCE_MISSING');
  demand(secureGenesisFingerprint(oldGenesis) === oldAnchor, 'SECURE_INVITATION_REVIEW_CHANGED');
  // This device founds the room itself, so cards and key packages are needed for the other members
  // only.
  const others = policy.members.filter(member => member.device !== device.device);
  validateCards(cards, others, now);

  // The grant comes before the claim: when the relay refuses it, or it names another room, attempt
  // or policy, no key packages of the others have been asked for.
  const grant = parseSecureInvitationGrant(await core.relay.prepareInvitationReplacement!(oldGenesis, replacement));
  core.assertOpen();
  demand(
    grant.room === conversation &&
      grant.operation === id &&
      grant.oldAnchor === oldAnchor &&
      grant.policyDigest === policyDigest &&
      isSame(grant.attempt, attempt),
    'SECURE_INVALID_RECOVERY_GRANT',
  );
  const keyPackages = await claimFor(core, status, 'create', { digest, context, policy }, others, now, attempt.id);
  const trust = secureInitialTrust(approval, oldAnchor);
  const old = { oldGenesis, oldWireId, oldWireDigest };
  // The status is read again because the relay calls above took time, and `executeAt` doesn't
  // retry on a changed revision as `execute` does.
  const { genesis } = await core.executeAt(
    await core.device(),
    { op: 'replace_unpublished', conversation, id, ...old, attempt, policy, keyPackages },
    { guard: { ...recoveryGuard(entry, id, room!), grant, trust } },
  );
  verifySecureGenesis(decodeJSON(genesis) as SecureGenesis, approval, instance);
  // The block may stem from the old invitation. Left in place, it could make the check after the
  // flush fail for a reason that no longer holds.
  core.deliveryBlocks.delete(conversation);
  await flushLocked(core);
  // `flushLocked` doesn't throw when the relay refuses to create a room with 403, 409 or 410. It
  // records a block, which becomes an error here.
  core.assertDeliveryReady(conversation);
}

function requireReplacing({ isDeferred, relay }: CoordinatorCore): void {
  if (isDeferred || !relay.prepareInvitationReplacement) throw openMainForRecovery();
}

function isFounding({ job }: SecureRecoverableSend): boolean {
  return job.kind === 'welcome' && readMetadata(job.metadata).genesis !== undefined;
}

/**
 * Compares by JSON text, so the order of keys counts: the same fields in another order are taken
 * as different.
 */
function isSame(one: unknown, other: unknown): boolean {
  return JSON.stringify(one) === JSON.stringify(other);
}
