/*
 * Takes people out of groups, and keeps a secure group's room and the server's list in step. An
 * ordinary group needs one server request; in a secure one the room's policy changes first and the
 * list is expected to follow. `removeGone` works the other way round, taking out of the room
 * whoever the list has already lost. Both directions use `prepareRemoval`, which checks the rights
 * and builds the change without making it.
 */
import { isExactRecord, isIdentifier, isIntegerWithin } from '@/basics/record-checks';
import { hex } from '@/core/crypto/codecs';
import { type Group, groupKey } from '@/model/messages/groups/group-record';
import { withoutAccounts } from '@/native/secure-engine/policies';
import { secureMessagingSession } from '@/secure/protocol/chat/session';
import { secureConversationId } from '@/secure/protocol/trust/chat-context';
import { approveSecureMembership } from '@/secure/protocol/trust/membership';
import type { GroupHub } from '../hub/group-hub';
import { canManageGroup } from './access';
import { forgetAction, keepAction } from './kept-action';
import { isSecure, listedGroup, NO_GROUP } from './server-change';

export const removalOperations = {
  remove(this: GroupHub, groupId: string, publicKey: string): Promise<Group | undefined> {
    return this.secureRemovals(`${groupId}:${publicKey}`, async () => {
      this.assertOpen();
      if (!isIdentifier(groupId, 32) || !groupKey(publicKey)) throw new Error('Неверный участник общего чата.');
      if (!(await isSecure(this, groupId))) return this.mutate('/api/groups/members/remove', groupId, { publicKey });
      // Removing oneself from a secure group becomes a leave, which goes through the group's
      // lifecycle and not through a policy change.
      if (publicKey === this.publicKey) return this.leave(groupId);
      return removeFromRoom(this, groupId, publicKey);
    });
  },
};

/** The others take the keys away first: the server only follows. */
async function removeFromRoom(hub: GroupHub, groupId: string, publicKey: string): Promise<Group | undefined> {
  const group = listedGroup(hub, groupId);
  if (group?.state !== 'active') throw new Error(NO_GROUP);
  const room = secureConversationId({ kind: 'group', groupId });
  const { coordinator } = await secureMessagingSession(hub.publicKey);
  // Prepared before the action is stored, so a caller without the right fails and leaves no record
  // behind. It is undefined when the room doesn't hold this person, as on a second try after the
  // keys are gone.
  const takeOut = await prepareRemoval(hub, room, [publicKey]);

  const key = `roda.group-secure-removal.v3:${hub.publicKey}:${groupId}:${publicKey}`;
  const fresh = { requestId: hex(hub.random(16)), groupId, revision: group.revision, publicKey };
  // The stored action must match this group and person exactly, but may name any revision from 1,
  // so one kept from an earlier try still fits after the group has changed.
  const removal = await keepAction(
    hub,
    key,
    fresh,
    stored =>
      isExactRecord(stored, Object.keys(fresh)) &&
      isIdentifier(stored.requestId, 32) &&
      isIntegerWithin(stored.revision, 1) &&
      stored.groupId === groupId &&
      stored.publicKey === publicKey,
  );
  await takeOut?.();
  // The policy is read again after the change: success counts only once the account is really
  // missing from it.
  const after = await coordinator.checkpoint(room);
  hub.assertOpen();
  if (after.policy.members.some(({ account }) => account === publicKey)) {
    throw new Error('Не удалось подтвердить удаление ключей участника. Действие не завершено.');
  }
  await hub.syncGroups();
  if (!takeOut && isListed(listedGroup(hub, groupId), publicKey)) {
    // They were never in the room.
    await hub.mutate('/api/groups/members/remove', groupId, { publicKey });
  }
  // If the person is still listed, or the group itself has vanished from the list, the error
  // leaves the kept action in place for another try.
  const updated = listedGroup(hub, groupId);
  if (!updated || isListed(updated, publicKey)) {
    throw new Error('Удаление ключей подтверждено. Обновите карточку общего чата после восстановления связи.');
  }
  // Matching the request id keeps this call from dropping a record that belongs to another action.
  await forgetAction(hub, key, ({ requestId }) => requestId === removal.requestId);
  return updated;
}

function isListed(group: Group | undefined, publicKey: string): boolean {
  // Pending members count as listed too; a missing group lists nobody.
  const { members = [], pendingMembers = [] } = group ?? {};
  return [...members, ...pendingMembers].some(person => person.publicKey === publicKey);
}

/** Gives the change that takes people out of a room; nothing when they aren't in it. */
async function prepareRemoval(
  hub: GroupHub,
  room: string,
  accounts: readonly string[],
): Promise<(() => Promise<void>) | undefined> {
  const session = await secureMessagingSession(hub.publicKey);
  const checkpoint = await session.coordinator.checkpoint(room);
  const status = await session.status();
  hub.assertOpen();
  const { policy } = checkpoint;
  // A device that isn't ready counts as none, and is refused like one that isn't an administrator.
  const device = status?.ready ? status.device : undefined;
  if (!status || !device || !policy.administrators.includes(device.device)) {
    throw new Error('Удалить участника может только подтверждённый администратор защищённого чата.');
  }
  const next = withoutAccounts(policy, accounts);
  if (!next.administrators.length) throw new Error('В общем чате должен остаться администратор.');
  // An equal count means that none of the accounts was in the room. With three members and one of
  // them named, 2 differs from 3 and a change is made.
  if (next.members.length === policy.members.length) return undefined;
  // The approval is built on the checkpoint read above, the same one the administrator check used.
  return () => {
    const approval = approveSecureMembership(checkpoint, next, [], device, status.instance);
    return session.coordinator.changeMembers(room, approval, [], Date.now());
  };
}

/** Groups whose rooms have nobody too many. A changed group is another object. */
const settled = new WeakSet<Group>();

/**
 * Takes those out of the rooms who have left their groups without them: with their account, or on a phone that has no keys. Until
 * an administrator's device does so, nobody can write there.
 */
export async function removeGone(hub: GroupHub): Promise<void> {
  for (const group of hub.groups) {
    const isLed = group.secureLifecycle?.state === 'active' && canManageGroup(group, hub.publicKey);
    // The next refresh tries again.
    if (isLed && !settled.has(group)) await settle(hub, group).catch(() => hub.assertOpen());
  }
}

async function settle(hub: GroupHub, group: Group): Promise<void> {
  const room = secureConversationId({ kind: 'group', groupId: group.id });
  const { coordinator } = await secureMessagingSession(hub.publicKey);
  const { policy } = await coordinator.localCheckpoint(room);
  const members = new Set(group.members.map(({ publicKey }) => publicKey));
  // With Anna, Boris and Clara in the policy but only Anna and Boris in the group, this gives
  // Clara. The local checkpoint is enough to notice it; `prepareRemoval` reads the room anew
  // before changing anything.
  const gone = policy.members.map(({ account }) => account).filter(account => !members.has(account));
  if (gone.length > 0) await (await prepareRemoval(hub, room, gone))?.();
  settled.add(group);
}
