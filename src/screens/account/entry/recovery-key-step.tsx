/*
 * Shows the recovery key, offers to save it to a file and lets the person go on after ticking that
 * it is saved. The key and its tick come from `recoveryKey`, while tasks run through `entry`.
 * `isExisting` decides where the step leads: with an existing key both ways out call
 * `entry.finish`, otherwise they call `onConfirm` and `onBack`. Saving the file doesn't set the
 * tick here; the person does that separately.
 */
import { StyleSheet, View } from 'react-native';
import { exportRecoveryKey } from '@/account/vault/recovery-export';
import { displayRecoveryKey } from '@/account/vault/recovery-key';
import { t } from '@/core/i18n/language';
import { Button } from '@/ui/kit/controls/button';
import type { Notice } from '@/ui/kit/hooks/use-task';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useBackRequest } from '@/ui/kit/windows/back-request';
import { colors } from '@/ui/theme/themed-styles';
import { NoticeLine } from '../look/notices';
import { Tick } from '../look/tick';
import type { AccountEntry } from './use-account-entry';
import type { RecoveryKey } from './use-recovery-key';

type RecoveryKeyStepProps = {
  entry: AccountEntry;
  recoveryKey: RecoveryKey;
  notice: Notice | undefined;
  compact: boolean;
  onBack: () => void;
  /**
   * For a key that isn't an existing one. Its button needs the tick, no running task and
   * `entry.isOnCall` to be false.
   */
  onConfirm: () => void;
};

/** Ends the registration: the person puts the recovery key in a safe place. */
export function RecoveryKeyStep({ entry, recoveryKey, notice, compact, onBack, onConfirm }: RecoveryKeyStepProps) {
  const { isBusy } = entry;
  // `value` goes to the file export as it is; `displayRecoveryKey` shapes it only for the screen.
  const { value, isSaved, isExisting } = recoveryKey;
  const goBack = () => {
    // The button is disabled during a task, but a back request gets here without the button, so
    // the check is needed in this place too.
    if (isBusy) return;
    // Here "back" ends the entry instead of returning to the step before, whatever `isSaved` says.
    if (isExisting) return entry.finish();
    onBack();
    entry.say('');
  };
  // The first argument doesn't depend on `isBusy`: during a task the request still goes to
  // `goBack`, which drops it.
  useBackRequest(true, goBack);
  return (
    <View style={styles.step}>
      <SectionText accessibilityRole="header" style={g.title}>
        {t('Сохраните ключ восстановления')}
      </SectionText>
      <SectionText style={g.body}>
        {t(
          'Если забудете пароль и потеряете доступ на всех устройствах, понадобятся этот ключ и код из письма. Сервер не получает ключ в открытом виде.',
        )}
      </SectionText>
      <View style={g.card}>
        <SectionText
          selectable
          accessibilityLabel={t('Ключ восстановления')}
          style={[styles.key, { color: colors.ink }]}
        >
          {displayRecoveryKey(value)}
        </SectionText>
      </View>
      <Button
        compact={compact}
        secondary
        disabled={isBusy}
        onPress={() => entry.run(() => exportRecoveryKey(entry.texts.login, value))}
      >
        {t('Сохранить ключ в файл')}
      </Button>
      <SectionText style={g.small}>
        {t('Храните этот файл отдельно от почты и никому не передавайте ключ.')}
      </SectionText>
      <Tick label={t('Я сохранил ключ восстановления')} isTicked={isSaved} onPress={recoveryKey.toggleSaved} />
      <Button
        compact={compact}
        disabled={isBusy || !isSaved || entry.isOnCall}
        onPress={isExisting ? entry.finish : onConfirm}
      >
        {t(isBusy ? 'Подождите…' : 'Завершить регистрацию')}
      </Button>
      <NoticeLine notice={notice} />
      <Button compact={compact} secondary disabled={isBusy} onPress={goBack}>
        {t('Назад')}
      </Button>
    </View>
  );
}

const styles = StyleSheet.create({
  step: { gap: uiSize(18) },
  key: {
    fontFamily: 'monospace',
    fontSize: uiSize(16),
    lineHeight: uiSize(25),
  },
});
