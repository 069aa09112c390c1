import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { Button } from '@/ui/kit/controls/button';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useBackRequest } from '@/ui/kit/windows/back-request';
import { useContactEntryTheme } from '../look/entry-look';
import { AccountCard } from '../profile/account-card';
import { ProfileBackup } from '../profile/backup-card';
import { PasswordRecovery } from '../profile/password-recovery';
import { Registration } from './registration';
import { SignInForm } from './sign-in-form';
import { AccountStartMenu } from './start-menu';
import { useAccountEntry } from './use-account-entry';
import { useAccountRecord } from './use-account-record';
import { useEmailVerification } from './use-email-verification';
import { useRecoveryKey } from './use-recovery-key';

type AccountPanelProps = {
  /** The way of the profile's connection; a new one makes the panel look for the account again. */
  mode?: string | undefined;
  /** Somebody signed out here: their login stands in the form, and it offers no registration. */
  signedOut?: boolean;
  compact?: boolean;
  hideBrandFooter?: boolean;
};

/** The way into the app: registration, sign-in and a forgotten password. With an account signed in it is the account's card. */
export function AccountPanel(props: AccountPanelProps) {
  const { mode, signedOut = false, compact = false, hideBrandFooter = false } = props;
  useContactEntryTheme();
  const account = useAccountRecord(mode, signedOut);
  const entry = useAccountEntry(signedOut);
  const { page } = entry;
  // Both count, too, when somebody comes back to the registration.
  const letter = useEmailVerification(entry.texts.login, entry.texts.email);
  const recoveryKey = useRecoveryKey();
  const isRegistering = page === 'create' || page === 'recovery-key';
  const [isRestoring, setRestoring] = useState(false);
  useBackRequest(page !== 'choose' && !isRegistering, entry.goBack);

  if (account === 'unread') return null;
  // While somebody signs in, the account is there a moment before the app shows it.
  if (account && !entry.isBusy && page !== 'recovery-key') return <AccountCard account={account} compact={compact} />;
  if (isRegistering) {
    const props = { entry, letter, recoveryKey, compact, hideBrandFooter };
    return <Registration {...props} />;
  }
  return (
    <View style={[styles.column, page === 'choose' && styles.whole]}>
      {page === 'choose' && (
        <AccountStartMenu
          compact={compact}
          onCreate={() => entry.leaveTo('create')}
          onLogin={() => entry.leaveTo('login')}
          onRestore={signedOut ? undefined : () => entry.leaveTo('restore')}
        />
      )}
      {page === 'login' && <SignInForm entry={entry} compact={compact} isNewDevice={!signedOut} />}
      {page === 'restore' && (
        <>
          <ProfileBackup restoreOnly onHeld={setRestoring} />
          <Button compact secondary disabled={isRestoring} onPress={entry.goBack}>
            {t('Назад')}
          </Button>
        </>
      )}
      {page === 'forgot' && (
        <>
          <SectionText accessibilityRole="header" style={g.title}>
            {t('Забыли пароль?')}
          </SectionText>
          <PasswordRecovery disabled={entry.isOnCall} />
          <Button compact secondary onPress={entry.goBack}>
            {t('Вернуться ко входу')}
          </Button>
        </>
      )}
      {entry.isOnCall && <SectionText style={g.small}>{t('Сначала завершите разговор.')}</SectionText>}
    </View>
  );
}

const styles = StyleSheet.create({
  column: { gap: uiSize(18) },
  whole: { flexGrow: 1 },
});
