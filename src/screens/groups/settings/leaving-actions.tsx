/*
 * Offers to end a group, to clear it and to leave it, but does none of these itself. Each button
 * builds a confirmation and passes it to ask, and the owner of that callback runs it once the user
 * agrees. What is offered depends on the user's role and on the group's lifecycle, and short texts
 * explain what applies.
 */
import { StyleSheet, View } from 'react-native';
import type { GroupHub } from '@/chat/groups/hub/group-hub';
import { canWriteGroup, groupLifecycleLabel } from '@/chat/groups/members/access';
import { t } from '@/core/i18n/language';
import type { Group } from '@/model/messages/groups/group-record';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { type Confirmation, confirmClearing, confirmEnd, confirmLeaving } from './confirmations';
import { SettingsAction, settingsLooks } from './settings-action';

type LeavingActionsProps = {
  hub: GroupHub;
  group: Group;
  isAdmin: boolean;
  /** The user is the only administrator: before they go, there must be another one. */
  isSoleAdmin: boolean;
  isBusy: boolean;
  ask: (confirmation: Confirmation) => void;
  /**
   * Goes into the confirmations for ending and leaving, but not into the one for clearing, after
   * which the user is still in the group.
   */
  onExit: () => void;
};

/** The ways out of a group: to end it for everybody, to clear it, to leave. */
export function LeavingActions({ hub, group, isAdmin, isSoleAdmin, isBusy, ask, onExit }: LeavingActionsProps) {
  // Its mere presence matters: ending is then called closing instead of deleting, and the only
  // administrator is no longer kept from leaving.
  const { id, secureLifecycle } = group;
  const canWrite = canWriteGroup(group);
  // A closing group may be left even when it can't be written to, while clearing always needs the
  // right to write. So a sole administrator can't leave an ordinary group, but can leave one whose
  // state is 'closing'.
  const isClosing = secureLifecycle?.state === 'closing';
  // A text still to be translated; when there is none, the line is left out.
  const ending = groupLifecycleLabel(group);
  return (
    <>
      {isAdmin && (
        <View style={settingsLooks.card}>
          <SettingsAction
            danger
            icon="trash"
            label={t(secureLifecycle ? 'Закрыть чат для всех' : 'Удалить чат для всех')}
            disabled={isBusy}
            onPress={() => ask(confirmEnd(hub, group, onExit))}
          />
        </View>
      )}
      {isSoleAdmin && !secureLifecycle && (
        <SectionText style={settingsLooks.detail}>
          {t('Перед выходом назначьте другого администратора или удалите чат для всех.')}
        </SectionText>
      )}
      {ending && <SectionText style={settingsLooks.detail}>{t(ending)}</SectionText>}
      {isClosing && (
        <SectionText style={settingsLooks.detail}>
          {t(
            'Если права администратора изменились, можно выйти вместо закрытия. Устройство проверит текущие права; сохранённая переписка останется доступна.',
          )}
        </SectionText>
      )}
      <View style={styles.line}>
        <SettingsAction
          large
          icon="clearHistory"
          label={t('Очистить чат')}
          disabled={isBusy || !canWrite}
          onPress={() => ask(confirmClearing(hub, id))}
        />
        <SettingsAction
          large
          danger
          icon="exit"
          label={t('Выйти из чата')}
          disabled={isBusy || !(canWrite || isClosing) || (isSoleAdmin && !secureLifecycle)}
          onPress={() => ask(confirmLeaving(hub, group, onExit))}
        />
      </View>
    </>
  );
}

const styles = StyleSheet.create({
  line: { flexDirection: 'row', alignItems: 'center', gap: uiSize(10) },
});
