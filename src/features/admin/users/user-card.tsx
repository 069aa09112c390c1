/*
 * Draws one account with its details, the switch for dedicated clients and the row of actions. The
 * card keeps no state: what it shows comes in as props, and each press is handed to the parent.
 * The handlers take the account or its key as an argument, so the same functions can serve every
 * card in the list.
 */
import { View } from 'react-native';
import { dateAndTime } from '@/core/i18n/date-writer';
import { t } from '@/core/i18n/language';
import { Button } from '@/ui/kit/controls/button';
import { ThemedSwitch } from '@/ui/kit/controls/themed-switch';
import type { Notice } from '@/ui/kit/hooks/use-task';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { memo } from '@/ui/theme/look';
import { AdminFailure } from '../form/page-parts';
import { ActionRow } from '../moderation/action-row';
import { appVersionLines } from './app-versions';
import { type AdminUser, accountName } from './user-list';

export type UserActions = {
  onRole: (user: AdminUser) => void;
  onTerritory: (user: AdminUser) => void;
  onJournal: (user: AdminUser) => void;
  onDelete: (user: AdminUser) => void;
  /**
   * Takes the key and not the account, which lets the list pass the draft's `change` as it is.
   */
  onDedicated: (publicKey: string, isDedicated: boolean) => void;
};

type UserCardProps = UserActions & {
  user: AdminUser;
  /**
   * Passed beside `user`, because the list may have to take them from the separately read
   * territories. Empty text is shown as a dash.
   */
  region: string;
  city: string;
  /**
   * The value in the draft, which can differ from the account's own `dedicatedClient` until it is
   * saved.
   */
  isDedicated: boolean;
  /** The own account and that of the support stay. */
  isDeletable: boolean;
  showsActivity: boolean;
  /**
   * Locks the switch and all the buttons, whereas `isChoiceLocked` holds back the switch alone and
   * `isDeletable` the deletion alone.
   */
  isBusy: boolean;
  /** The choice of dedicated clients rests. */
  isChoiceLocked: boolean;
  /** What went wrong with this account. Below the list nobody would see it. */
  failure: Notice | undefined;
};

/** One account, and what can be done with it. */
export const UserCard = memo(function UserCard(props: UserCardProps) {
  const { user, region, city, isDedicated, isDeletable, showsActivity, isBusy, isChoiceLocked, failure } = props;
  const { onRole, onTerritory, onJournal, onDelete, onDedicated } = props;
  const { publicKey, accountId, admin, lastSeen, client } = user;
  const name = accountName(user);
  // An administrator with the region 'Тула' and no city reads 'Администратор · Тула · —'. The
  // switch's label includes the name, since a list holds many such switches, and the text beside
  // it is hidden from screen readers so that it isn't read twice. The failure is keyed by its id:
  // a second one with the same words is mounted anew.
  return (
    <View style={g.card} accessibilityLabel={name}>
      <SectionText accessibilityRole="header" style={g.heading}>
        {name}
      </SectionText>
      <SectionText selectable style={g.small}>
        {accountId}
      </SectionText>
      <SectionText style={g.body}>
        {`${t(admin ? 'Администратор' : 'Пользователь')} · ${region || '—'} · ${city || '—'}`}
      </SectionText>
      {showsActivity && (
        <SectionText style={g.small}>{`${lastSeen ? dateAndTime(lastSeen) : '—'} · ${client ?? '—'}`}</SectionText>
      )}
      <SectionText style={g.small}>
        {`${t('Версия приложения')}: ${appVersionLines(user.appVersions).join(' · ')}`}
      </SectionText>
      <View style={g.row}>
        <SectionText aria-hidden style={[g.body, g.flex]}>
          {t('Выделенный клиент')}
        </SectionText>
        <ThemedSwitch
          label={`${t('Выделенный клиент')}: ${name}`}
          isOn={isDedicated}
          disabled={isBusy || isChoiceLocked}
          onChange={isOn => onDedicated(publicKey, isOn)}
        />
      </View>
      <ActionRow>
        <Button compact secondary disabled={isBusy} onPress={() => onRole(user)}>
          {t(admin ? 'Убрать права' : 'Дать права')}
        </Button>
        <Button compact secondary disabled={isBusy} onPress={() => onTerritory(user)}>
          {t('Регион и город')}
        </Button>
        <Button compact secondary disabled={isBusy} onPress={() => onJournal(user)}>
          {t('Журнал жалоб')}
        </Button>
        <Button compact danger disabled={isBusy || !isDeletable} onPress={() => onDelete(user)}>
          {t('Удалить пользователя')}
        </Button>
      </ActionRow>
      {failure && <AdminFailure key={failure.id} text={failure.text} />}
    </View>
  );
});
