import { NOT_A_MEMBER } from '@/chat/groups/conversation/history-record';
import type { Group } from '@/model/messages/groups/group-record';

/** Whether the user may write in a group, and change it. */
export function canWriteGroup(group: Group | undefined): boolean {
  const { state, secureLifecycle } = group ?? {};
  return state === 'active' && (!secureLifecycle || secureLifecycle.state === 'active');
}

/** Whether there is something to read in a group: of a secure one everything stays after its end. */
export function canReadGroup({ state, secureLifecycle }: Group): boolean {
  return state === 'active' || secureLifecycle !== undefined;
}

/** Whether a group is listed. One that two people made for a shared card never is. */
export function canOpenGroup(group: Group): boolean {
  return !group.purpose && canReadGroup(group);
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
