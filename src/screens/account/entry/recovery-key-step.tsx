import { StyleSheet, View } from 'react-native';
import { displayRecoveryKey } from '@/account/vault/recovery-key';
import { t } from '@/core/i18n/language';
import { Button } from '@/ui/kit/controls/button';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors } from '@/ui/theme/themed-styles';
import { NoticeLine } from '../look/notices';
import { Tick } from '../look/tick';
import type { AccountEntry } from './use-account-entry';

/** Ends the registration: the person puts the recovery key in a safe place. */
export function RecoveryKeyStep({ entry, compact }: { entry: AccountEntry; compact: boolean }) {
  const { recoveryKey, isKeySaved, isBusy, isExisting } = entry;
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
          {displayRecoveryKey(recoveryKey)}
        </SectionText>
      </View>
      <Button compact={compact} secondary disabled={isBusy} onPress={entry.saveKey}>
        {t('Сохранить ключ в файл')}
      </Button>
      <SectionText style={g.small}>
        {t('Храните этот файл отдельно от почты и никому не передавайте ключ.')}
      </SectionText>
      <Tick label={t('Я сохранил ключ восстановления')} isTicked={isKeySaved} onPress={entry.toggleKeySaved} />
      <Button
        compact={compact}
        disabled={isBusy || !isKeySaved || entry.isOnCall}
        onPress={() => (isExisting ? entry.enterExisting() : entry.create(true))}
      >
        {t(isBusy ? 'Подождите…' : 'Завершить регистрацию')}
      </Button>
      <NoticeLine notice={entry.notice} />
      <Button compact={compact} secondary disabled={isBusy} onPress={entry.goBack}>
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
