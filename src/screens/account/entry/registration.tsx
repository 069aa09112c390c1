/*
 * Draws the making of a new account as two layers over one form state: the form itself, and the
 * recovery key step, which is put before it while the entry's page is `recovery-key`.
 * `useRegistrationForm` holds what both layers need, and `useAccountCreation` turns it into the
 * one function `create`. The form calls that without an argument, which may only lead on to the
 * key step; the key step calls it with `true`, and then the account is made.
 */
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { showAlert } from '@/platform/alert-dialog';
import { g } from '@/ui/kit/pages/page-styles';
import { registrationAppearance } from '@/ui/kit/pages/registration-appearance';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useBackRequest } from '@/ui/kit/windows/back-request';
import { useBegunWork } from '@/ui/kit/windows/begun-work';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { NoticeLine } from '../look/notices';
import { RegistrationFlourish } from '../look/warm-entry';
import { RecoveryKeyStep } from './recovery-key-step';
import { RegistrationForm } from './registration-form';
import { useAccountCreation } from './use-account-creation';
import type { AccountEntry } from './use-account-entry';
import type { EmailVerification } from './use-email-verification';
import type { RecoveryKey } from './use-recovery-key';
import { useRegistrationForm } from './use-registration-form';

type RegistrationProps = {
  entry: AccountEntry;
  letter: EmailVerification;
  recoveryKey: RecoveryKey;
  compact: boolean;
  hideBrandFooter: boolean;
};

/** Somebody new: the form, and the recovery key where they have to keep it. */
export function Registration({ entry, letter, recoveryKey, compact, hideBrandFooter }: RegistrationProps) {
  const form = useRegistrationForm(entry, letter);
  const create = useAccountCreation(form, recoveryKey);
  const { call, notice } = form;
  const isKeyShown = entry.page === 'recovery-key';
  // With the page all that was typed and confirmed would be gone, while the person is on the phone or reads the letter.
  useBegunWork(isKeyShown || call.isLocked || call.token !== '' || letter.isSent);
  const goBack = () => {
    // `entry.goBack` does nothing during a task either, but the check is needed here too: without
    // it the question about the phone number would open in the middle of a running one.
    if (entry.isBusy) return;
    // The token is empty as soon as the form's values no longer match those it was given for, so
    // people are asked only while there is a valid proof to lose.
    if (call.token) askToGiveUpNumber(entry.goBack);
    else entry.goBack();
  };
  // False while the key is shown: the key step then has its own way back, `form.reopen`, which
  // leads to the form and not out of the registration.
  useBackRequest(!isKeyShown, goBack);
  return (
    <>
      {isKeyShown && (
        <RecoveryKeyStep
          entry={entry}
          recoveryKey={recoveryKey}
          notice={notice}
          compact={compact}
          onBack={form.reopen}
          onConfirm={() => create(true)}
        />
      )}
      {/* The form stays behind the key, with its ticks and the phone that was confirmed. */}
      <View style={[styles.column, isKeyShown ? styles.away : looks.page]}>
        {!isKeyShown && (notice ? <NoticeLine notice={notice} /> : <RegistrationFlourish />)}
        <RegistrationForm
          form={form}
          compact={compact}
          hideBrandFooter={hideBrandFooter}
          onBack={goBack}
          onCreate={() => create()}
        />
        {entry.isOnCall && <SectionText style={g.small}>{t('Сначала завершите разговор.')}</SectionText>}
      </View>
    </>
  );
}

/**
 * Only the second button calls `goBack`; after a cancel the page and the proof stay as they were.
 */
function askToGiveUpNumber(goBack: () => void): void {
  showAlert(t('Номер телефона подтвержден'), t('Если вернуться назад, его придётся подтвердить ещё одним звонком.'), [
    { text: t('Отмена'), style: 'cancel' },
    { text: t('Назад'), style: 'destructive', onPress: goBack },
  ]);
}

const looks = themedStyles(() => ({ page: registrationAppearance(uiSize, colors).surface }));

const styles = StyleSheet.create({
  column: { gap: uiSize(18) },
  away: { display: 'none' },
});
