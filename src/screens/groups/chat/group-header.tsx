import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import type { Group } from '@/model/messages/groups/group-record';
import { HeaderBar, HeaderLine, type HeaderWays } from '@/screens/chat/frame/header-bar';
import type { NameOf } from './people';

type GroupHeaderProps = HeaderWays & {
  group: Group | undefined;
  /** The keys of those who type. */
  typing: readonly string[];
  nameOf: NameOf;
};

export function GroupHeader({ group, typing, nameOf, ...ways }: GroupHeaderProps) {
  useLanguage();
  const writers = typing.map(key => nameOf(key)).join(', ');
  const does = t(typing.length > 1 ? 'пишут сообщение' : 'пишет сообщение');
  const members = group ? t('Участников: {0}', [group.members.length]) : t('Подключаем…');
  return (
    <HeaderBar
      {...ways}
      backLabel={t('К общим чатам')}
      profileLabel={t('Настройки чата')}
      name={group?.title ?? t('Общий чат')}
      photo={group?.photo}
      below={<HeaderLine isLively={typing.length > 0}>{writers ? `${writers} — ${does}` : members}</HeaderLine>}
    />
  );
}
