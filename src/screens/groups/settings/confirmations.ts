/*
 * Builds the questions asked before a group is changed. Each function returns texts that are ready
 * to show and a run function; nothing reaches the hub until run is called. Texts often depend on
 * secureLifecycle, because what happens to saved messages differs between the two kinds of group.
 * Failures of the hub come out of the promise that run returns.
 */
import type { GroupHub } from '@/chat/groups/hub/group-hub';
import { t } from '@/core/i18n/language';
import type { Group, GroupMember } from '@/model/messages/groups/group-record';

/** What is asked before it is done. */
export type Confirmation = {
  /** Both are translated. */
  title: string;
  detail: string;
  /**
   * False for a change of role alone; the other questions here set it to true.
   */
  isDangerous: boolean;
  run: () => Promise<unknown>;
};

/**
 * One function for both directions: an admin is asked about losing the role, anybody else about
 * getting it.
 */
export function confirmRole(hub: GroupHub, groupId: string, member: GroupMember, name: string): Confirmation {
  const isAdmin = member.role === 'admin';
  return {
    title: t(isAdmin ? 'Снять права администратора?' : 'Назначить администратором?'),
    detail: name,
    isDangerous: false,
    // Uses the role as it was when the question was built, so what is done matches the title that
    // was shown.
    run: () => hub.role(groupId, member.publicKey, isAdmin ? 'member' : 'admin'),
  };
}

/**
 * With secureLifecycle the text says that saved messages stay on the removed person's devices;
 * without it, that they will be deleted there.
 */
export function confirmRemoval(hub: GroupHub, group: Group, publicKey: string, name: string): Confirmation {
  return {
    title: t('Удалить участника?'),
    detail: group.secureLifecycle
      ? t('{0} не сможет получать новые сообщения. Уже сохранённая переписка и файлы останутся на его устройствах.', [
          name,
        ])
      : t(
          '{0} потеряет доступ к чату. Переписка и файлы этого чата будут удалены на его устройствах после подключения.',
          [name],
        ),
    isDangerous: true,
    run: () => hub.remove(group.id, publicKey),
  };
}

/** For everybody. */
export function confirmEnd(hub: GroupHub, { id, secureLifecycle }: Group, onExit: () => void): Confirmation {
  return {
    title: t(secureLifecycle ? 'Закрыть чат для всех?' : 'Удалить чат для всех?'),
    detail: t(
      secureLifecycle
        ? 'Новые сообщения в этом чате будут запрещены. Сохранённая переписка и файлы останутся у участников. Это действие нельзя отменить.'
        : 'Чат, переписка и файлы будут удалены у всех участников после подключения их устройств. Это действие нельзя отменить.',
    ),
    isDangerous: true,
    // onExit runs only after the hub has succeeded; if it fails, the user stays where they are and
    // the caller gets the error.
    run: () => hub.delete(id).then(onExit),
  };
}

/**
 * Has no onExit, since the group itself remains and there is nothing to leave.
 */
export function confirmClearing(hub: GroupHub, groupId: string): Confirmation {
  return {
    title: t('Очистить чат?'),
    detail: t(
      'Сообщения и файлы удалятся с сервера и у вас на всех устройствах после подключения. У остальных останутся только уже сохранённые копии.',
    ),
    isDangerous: true,
    run: () => hub.clearHistory(groupId),
  };
}

/**
 * There are three texts. Without secureLifecycle the number of members doesn't matter. With it, a
 * group of 3 mentions another member who confirms the removal of keys, while a group of 1 has
 * nobody left for that and is described as closing.
 */
export function confirmLeaving(hub: GroupHub, group: Group, onExit: () => void): Confirmation {
  const { id, secureLifecycle, members } = group;
  return {
    title: t('Выйти из чата?'),
    detail: t(
      !secureLifecycle
        ? 'Вы выйдете из чата. Переписка и файлы этого чата будут удалены на ваших устройствах после подключения.'
        : members.length > 1
          ? 'Новые сообщения отправляться не будут. Другой участник подтвердит удаление ваших ключей после подключения. Сохранённые сообщения и файлы останутся доступны для чтения.'
          : 'Этот чат будет закрыт. Новые сообщения отправляться не будут, сохранённая переписка и файлы останутся доступны для чтения.',
    ),
    isDangerous: true,
    // As with ending a chat, the screen is left only once the hub has finished.
    run: () => hub.leave(id).then(onExit),
  };
}
