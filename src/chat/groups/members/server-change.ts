import { isRecord, type UnknownRecord } from '@/basics/record-checks';
import { hex } from '@/core/crypto/codecs';
import { assertShareableContact } from '@/model/contacts/unshareable-contacts';
import type { Group, GroupMember } from '@/model/messages/groups/group-record';
import { canLeaveNow, isSecureChatActive } from '@/secure/protocol/chat/active-rule';
import { secureGroupLifecycleStatus } from '@/secure/protocol/chat/group-status';
import { sessionServices } from '@/secure/protocol/chat/session-services';
import { parseListedGroup } from '../hub/directory-merge';
import type { GroupHub } from '../hub/group-hub';

/** Somebody who is to become a member. */
export type GroupPerson = { readonly publicKey: string; readonly name: string };

export const NO_GROUP = 'Общий чат не найден.';

export const serverChangeOperations = {
  /** Changes a group by one request, and gives it as it is then; nothing when it is gone. */
  async mutate(this: GroupHub, path: string, groupId: string, extra: UnknownRecord = {}): Promise<Group | undefined> {
    this.assertOpen();
    const status = await secureGroupLifecycleStatus(this.publicKey, groupId);
    this.assertOpen();
    if (status && status.state !== 'active') {
      throw new Error('Участие в защищённом общем чате завершается или уже завершено. Изменения недоступны.');
    }
    const group = listedGroup(this, groupId);
    if (!group) throw new Error(NO_GROUP);
    const body = { requestId: hex(this.random(16)), groupId, revision: group.revision, ...extra };
    await takeReply(this, await this.api.groupRequest(path, body), groupId);
    // The change is made, whether the rest of the list can be read now or not.
    await this.syncGroups().catch(() => this.assertOpen());
    return listedGroup(this, groupId);
  },

  update(this: GroupHub, groupId: string, changes: UnknownRecord): Promise<Group | undefined> {
    return this.mutate('/api/groups/update', groupId, changes);
  },

  async add(this: GroupHub, groupId: string, members: readonly GroupPerson[]): Promise<Group | undefined> {
    if (listedGroup(this, groupId)?.secureLifecycle) {
      // They would get no keys, and nobody could write any more.
      throw new Error(
        'В защищённый общий чат пока нельзя добавить участников. Создайте новый чат со всеми, кто нужен.',
      );
    }
    return this.mutate('/api/groups/members/add', groupId, { members: shareableKeys(members) });
  },

  async role(this: GroupHub, groupId: string, target: string, role: GroupMember['role']): Promise<Group | undefined> {
    if (await isSecure(this, groupId)) return this.secureLifecycle(groupId, { action: 'role', target, role });
    return this.mutate('/api/groups/member-role', groupId, { publicKey: target, role });
  },

  async leave(this: GroupHub, groupId: string): Promise<Group | undefined> {
    if (await isSecure(this, groupId)) return this.secureLifecycle(groupId, { action: 'leave' });
    return this.mutate('/api/groups/leave', groupId);
  },

  /** For everybody. */
  async delete(this: GroupHub, groupId: string): Promise<Group | undefined> {
    if (await isSecure(this, groupId)) return this.secureLifecycle(groupId, { action: 'close' });
    return this.mutate('/api/groups/delete', groupId);
  },
};

export function listedGroup({ groups }: GroupHub, groupId: string): Group | undefined {
  return groups.find(({ id }) => id === groupId);
}

/** Whether the group's room decides who belongs to it. One that isn't secure yet is left and changed as an ordinary one. */
export async function isSecure({ publicKey }: GroupHub, groupId: string): Promise<boolean> {
  const target = { kind: 'group', groupId } as const;
  if (!(await canLeaveNow(publicKey, target))) {
    await sessionServices()
      .prepareChats(publicKey)
      .catch(failure => {
        // The room may have its keys on another phone.
        if (isRecord(failure) && failure.code === 'AUTOMATIC_RECOVERY_REQUIRED') throw failure;
      });
    if (!(await canLeaveNow(publicKey, target))) return false;
  }
  return isSecureChatActive(publicKey, target);
}

export function shareableKeys(members: readonly GroupPerson[]): string[] {
  return members.map(({ publicKey }) => {
    assertShareableContact(publicKey);
    return publicKey;
  });
}

/** Puts the changed or new group of a reply into the list. */
export async function takeReply(hub: GroupHub, reply: unknown, groupId: string): Promise<Group> {
  const group = parseListedGroup(isRecord(reply) ? reply.group : undefined, hub.groups);
  if (group.id !== groupId) throw new Error('Сервер вернул другой общий чат.');
  hub.assertOpen();
  await hub.apply([...hub.groups.filter(({ id }) => id !== groupId), group]);
  return group;
}
