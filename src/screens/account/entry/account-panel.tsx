import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { Button } from '@/ui/kit/controls/button';
import { g } from '@/ui/kit/pages/page-styles';
import { registrationAppearance } from '@/ui/kit/pages/registration-appearance';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useBackRequest } from '@/ui/kit/windows/back-request';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { useContactEntryTheme } from '../look/entry-look';
import { NoticeLine } from '../look/notices';
import { RegistrationFlourish } from '../look/warm-entry';
import { AccountCard } from '../profile/account-card';
import { ProfileBackup } from '../profile/backup-card';
import { PasswordRecovery } from '../profile/password-recovery';
import { RecoveryKeyStep } from './recovery-key-step';
import { RegistrationForm } from './registration-form';
import { SignInForm } from './sign-in-form';
import { AccountStartMenu } from './start-menu';
import { useAccountEntry } from './use-account-entry';
import { useAccountRecord } from './use-account-record';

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
  const isRegistering = entry.mode === 'create';
  const isKeyShown = entry.mode === 'recovery-key';
  const [isRestoring, setRestoring] = useState(false);
  useBackRequest(entry.mode !== 'choose', entry.goBack);

  if (account === 'unread') return null;
  // While somebody signs in, the account is there a moment before the app shows it.
  if (account && !entry.isBusy && !isKeyShown) return <AccountCard account={account} compact={compact} />;
  return (
    <>
      {isKeyShown && <RecoveryKeyStep entry={entry} compact={compact} />}
      {/* The form stays behind the key, with its ticks and the phone that was confirmed. */}
      <View
        style={[
          styles.column,
          isRegistering && looks.registration,
          entry.mode === 'choose' && styles.whole,
          isKeyShown && styles.away,
        ]}
      >
        {isRegistering && !entry.notice && <RegistrationFlourish />}
        {!isKeyShown && <NoticeLine notice={entry.notice} />}
        {entry.mode === 'choose' && (
          <AccountStartMenu
            compact={compact}
            onCreate={() => entry.leaveTo('create')}
            onLogin={() => entry.leaveTo('login')}
            onRestore={signedOut ? undefined : () => entry.leaveTo('restore')}
          />
        )}
        {entry.mode === 'login' && <SignInForm entry={entry} compact={compact} isNewDevice={!signedOut} />}
        {(isRegistering || isKeyShown) && (
          <RegistrationForm entry={entry} compact={compact} hideBrandFooter={hideBrandFooter} />
        )}
        {entry.mode === 'restore' && (
          <>
            <ProfileBackup restoreOnly onHeld={setRestoring} />
            <Button compact secondary disabled={isRestoring} onPress={entry.goBack}>
              {t('Назад')}
            </Button>
          </>
        )}
        {entry.mode === 'forgot' && (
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
    </>
  );
}

const looks = themedStyles(() => ({ registration: registrationAppearance(uiSize, colors).surface }));

const styles = StyleSheet.create({
  column: { gap: uiSize(18) },
  whole: { flexGrow: 1 },
  away: { display: 'none' },
});
