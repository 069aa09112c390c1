import { t } from '@/core/i18n/language';
import { type Group, groupTitle } from '@/model/messages/groups/group-record';
import { HeaderBar, HeaderLine, type HeaderWays } from '@/screens/chat/frame/header-bar';
import type { NameOf } from './people';

type GroupHeaderProps = HeaderWays & {
  group: Group | undefined;
  /** The keys of those who type. */
  typing: readonly string[];
  nameOf: NameOf;
  own: string;
};

export function GroupHeader({ group, typing, nameOf, own, ...ways }: GroupHeaderProps) {
  const writers = typing.map(key => nameOf(key)).join(', ');
  const does = t(typing.length > 1 ? 'пишут сообщение' : 'пишет сообщение');
  // Of a group that is over for the user, nobody tells them who is there.
  const { length = 0 } = group?.members ?? [];
  const members = length ? t('Участников: {0}', [length]) : group ? '' : t('Подключаем…');
  return (
    <HeaderBar
      {...ways}
      backLabel={t('К общим чатам')}
      profileLabel={t('Настройки чата')}
      name={group ? groupTitle(group, own) : t('Общий чат')}
      photo={group?.photo}
      below={
        // A second line, now and then, would move the messages.
        <HeaderLine lines={1} isLively={typing.length > 0}>
          {writers ? `${writers} — ${does}` : members}
        </HeaderLine>
      }
    />
  );
}
