import type { Group } from '@/model/messages/groups/group-record';

/** Whether the user may write in a group, and change it. */
export function canWriteGroup(group: Group | undefined): boolean {
  const { state, secureLifecycle } = group ?? {};
  return state === 'active' && (!secureLifecycle || secureLifecycle.state === 'active');
}

/** Whether a group is listed. One that two people made for a shared card never is. */
export function canOpenGroup({ purpose, state, secureLifecycle }: Group): boolean {
  return !purpose && (state === 'active' || secureLifecycle !== undefined);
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
  const ending = group.secureLifecycle && ENDINGS[group.secureLifecycle.state];
  return ending ?? (group.state === 'active' ? undefined : 'Переписка доступна для чтения');
}
