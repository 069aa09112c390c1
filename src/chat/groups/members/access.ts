import { type Group, isGroupActive } from '@/model/messages/groups/group-record';
import { NOT_A_MEMBER } from '../conversation/history-record';

/** Whether the user may write in a group. */
export function canWriteGroup(group: Group | undefined): boolean {
  return group !== undefined && isGroupActive(group);
}

/** Whether somebody may change what a group looks like, and who is in it. */
export function canManageGroup(group: Group | undefined, publicKey: string): boolean {
  const isAdmin = group?.members.some(member => member.publicKey === publicKey && member.role === 'admin');
  return canWriteGroup(group) && !!isAdmin;
}

/** Whether there is something to read in a group: of a secure one everything stays after its end. */
export function canReadGroup({ state, secureLifecycle }: Group): boolean {
  return state === 'active' || secureLifecycle !== undefined;
}

/** Whether a group is listed. `chat` is its own, if there is one. */
export function canOpenGroup(group: Group, chat: { isTalk(): boolean } | undefined): boolean {
  return canReadGroup(group) && (chat ? chat.isTalk() : !group.purpose);
}

const ENDINGS = {
  active: undefined,
  leaving: 'Выход из чата — ожидаем подтверждения',
  closing: 'Закрываем чат — ожидаем подтверждения',
  left: 'Вы вышли · переписка сохранена',
  closed: 'Чат закрыт · переписка сохранена',
} as const;

/** Why nothing can be written in a group, in Russian; undefined while it can. */
export function groupLifecycleLabel(group: Group | undefined): string | undefined {
  if (!group) return undefined;
  if (!canReadGroup(group)) return NOT_A_MEMBER;
  const ending = group.secureLifecycle && ENDINGS[group.secureLifecycle.state];
  return ending ?? (group.state === 'active' ? undefined : 'Переписка доступна для чтения');
}
