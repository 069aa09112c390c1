/*
 * Makes sure that a checkpoint still fits a secure group: it must belong to the group's room and
 * match the policy held locally, and that policy must name the same accounts as the hub's list of
 * members.
 */
import type { SecureCheckpoint } from '@/core/formats/secure-checkpoint';
import type { Group } from '@/model/messages/groups/group-record';
import { secureMessagingSession } from '@/secure/protocol/chat/session';
import { secureConversationId } from '@/secure/protocol/trust/chat-context';
import { GroupAudienceChangedError } from '../conversation/errors';
import type { GroupHub } from '../hub/group-hub';
import { listedGroup } from './server-change';

export const audienceOperations = {
  /** Fails with `GroupAudienceChangedError` unless the checkpoint still names exactly the members. */
  async assertSecureAudience(this: GroupHub, { id }: Group, checkpoint: SecureCheckpoint): Promise<void> {
    this.assertOpen();
    const room = secureConversationId({ kind: 'group', groupId: id });
    if (checkpoint.room !== room) throw new GroupAudienceChangedError();
    const { coordinator } = await secureMessagingSession(this.publicKey);
    const { policy, policyDigest } = await coordinator.localCheckpoint(room);
    this.assertOpen();
    // Read after the waits, so that a change made meanwhile counts.
    const group = listedGroup(this, id);
    // Several devices of one account count once: policy entries A, A and B fit the members A and
    // B, but not A alone, nor A and C.
    const accounts = new Set(policy.members.map(({ account }) => account));
    const members = group?.members.map(({ publicKey }) => publicKey) ?? [];
    const isSame = members.length === accounts.size && members.every(key => accounts.has(key));
    if (group?.state !== 'active' || policyDigest !== checkpoint.policyDigest || !isSame) {
      throw new GroupAudienceChangedError();
    }
  },
};
