/*
 * Chooses one page from the state of the profile session: an error, waiting, the children, or a
 * signed-out page. The order of the checks matters, since each one relies on those before it
 * having failed. The children are mounted only with an opened profile that isn't signed out.
 */
import { Fragment, type ReactNode } from 'react';
import { ActivityIndicator } from 'react-native';
import { nativeProfile } from '@/core/crypto/profile/native-profile';
import { t } from '@/core/i18n/language';
import { AccountPanel } from '@/screens/account/entry/account-panel';
import { ProfileRecovery } from '@/screens/settings/advanced/profile-recovery';
import { HomeLogo } from '@/ui/kit/brand/home-logo';
import { BrandText } from '@/ui/kit/brand/wordmark';
import { Button } from '@/ui/kit/controls/button';
import { Page } from '@/ui/kit/pages/page';
import { g } from '@/ui/kit/pages/page-styles';
import { Waiting } from '@/ui/kit/pages/waiting';
import { SectionText } from '@/ui/kit/text/section-text';
import { colors } from '@/ui/theme/themed-styles';
import { useCacheUpkeep, useProfileSession } from './profile-session';

/** Draws its children while a profile is open, anew for each session, and otherwise what leads there. */
export function AccountSession({ children }: { children: ReactNode }) {
  const session = useProfileSession();
  // Stands before the first return, as hooks must run in the same order on every draw; so it is at
  // work on the error and waiting pages, too.
  useCacheUpkeep();

  // Goes before `isReady`: a profile that failed to open would otherwise show the spinner, with no
  // way to try again.
  if (session.error) {
    return (
      <Page screen="session">
        <BrandText size={34} />
        <SectionText accessibilityRole="alert" style={g.error}>
          {t(session.error)}
        </SectionText>
        <Button onPress={session.retry}>{t('Попробовать снова')}</Button>
        <ProfileRecovery compact />
      </Page>
    );
  }
  if (!session.isReady) {
    return (
      <Waiting>
        <Page screen="session">
          <BrandText size={34} />
          <ActivityIndicator color={colors.blue} />
          <SectionText style={g.body}>{t('Открываем профиль…')}</SectionText>
        </Page>
      </Waiting>
    );
  }
  // The key makes React drop the whole tree with its state when the generation changes, say from 1
  // to 2. Without it, state of one account would live on in the next.
  if (!nativeProfile.isSignedOut()) return <Fragment key={session.generation}>{children}</Fragment>;
  // A deleted account gets only the button that finishes its removal, off while that runs. Without
  // a signed-out profile, or with one that isn't deleted, the account panel is shown.
  return (
    <Page screen="signed-out">
      <HomeLogo />
      {nativeProfile.signedOutProfile()?.deleted ? (
        <>
          <SectionText accessibilityRole="header" style={g.title}>
            {t('Аккаунт удалён')}
          </SectionText>
          <SectionText style={g.body}>
            {t('Данные этого аккаунта удалены с устройства. Восстановить аккаунт нельзя.')}
          </SectionText>
          <Button disabled={session.isFinishing} onPress={() => void session.finishDeletedProfile()}>
            {t('На страницу входа')}
          </Button>
        </>
      ) : (
        <AccountPanel signedOut />
      )}
    </Page>
  );
}
