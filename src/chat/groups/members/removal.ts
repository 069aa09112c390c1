import { isExactRecord, isIdentifier, isIntegerWithin } from '@/basics/record-checks';
import { hex } from '@/core/crypto/codecs';
import { type Group, groupKey } from '@/model/messages/groups/group-record';
import { secureMessagingSession } from '@/secure/protocol/chat/session';
import { secureConversationId } from '@/secure/protocol/trust/chat-context';
import { approveSecureMembership } from '@/secure/protocol/trust/membership';
import type { GroupHub } from '../hub/group-hub';
import { forgetAction, keepAction } from './kept-action';
import { isSecure, listedGroup, NO_GROUP } from './server-change';

export const removalOperations = {
  remove(this: GroupHub, groupId: string, publicKey: string): Promise<Group | undefined> {
    return this.secureRemovals(`${groupId}:${publicKey}`, async () => {
      this.assertOpen();
      if (!isIdentifier(groupId, 32) || !groupKey(publicKey)) throw new Error('Неверный участник общего чата.');
      if (!(await isSecure(this, groupId))) return this.mutate('/api/groups/members/remove', groupId, { publicKey });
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
  const session = await secureMessagingSession(hub.publicKey);
  const checkpoint = await session.coordinator.checkpoint(room);
  const status = await session.status();
  hub.assertOpen();
  const { policy } = checkpoint;
  const device = status?.ready ? status.device : undefined;
  if (!status || !device || !policy.administrators.includes(device.device)) {
    throw new Error('Удалить участника может только подтверждённый администратор защищённого чата.');
  }
  const members = policy.members.filter(({ account }) => account !== publicKey);
  const left = new Set(members.map(member => member.device));
  const administrators = policy.administrators.filter(administrator => left.has(administrator));
  if (!members.length || !administrators.length) throw new Error('В общем чате должен остаться администратор.');

  const key = `roda.group-secure-removal.v3:${hub.publicKey}:${groupId}:${publicKey}`;
  const fresh = { requestId: hex(hub.random(16)), groupId, revision: group.revision, publicKey };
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
  if (members.length < policy.members.length) {
    const next = { ...policy, revision: policy.revision + 1, members, administrators };
    const approval = approveSecureMembership(checkpoint, next, [], device, status.instance);
    await session.coordinator.changeMembers(room, approval, [], Date.now());
  }
  const after = await session.coordinator.checkpoint(room);
  hub.assertOpen();
  if (after.policy.members.some(({ account }) => account === publicKey)) {
    throw new Error('Не удалось подтвердить удаление ключей участника. Действие не завершено.');
  }
  await hub.syncGroups();
  const updated = listedGroup(hub, groupId);
  if (!updated || updated.members.some(member => member.publicKey === publicKey)) {
    throw new Error('Удаление ключей подтверждено. Обновите карточку общего чата после восстановления связи.');
  }
  await forgetAction(hub, key, ({ requestId }) => requestId === removal.requestId);
  return updated;
}
