import { StyleSheet } from 'react-native';
import { t } from '@/core/i18n/language';
import { isConnectionNotice, visibleError } from '@/core/i18n/readable-errors';
import { SignInNotice } from '@/screens/account/entry/sign-in-again';
import type { Notice } from '@/ui/kit/hooks/use-task';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors } from '@/ui/theme/themed-styles';

type HomeNoticesProps = {
  /** What went wrong on the screen. */
  error: Notice | undefined;
  /** What went wrong outside of it. */
  externalError: string;
  /** Translated. */
  favorite: string;
};

/** What heads every tab when there is something to tell. */
export function HomeNotices({ error, externalError, favorite }: HomeNoticesProps) {
  return (
    <>
      <SignInNotice />
      <ErrorLine key={error?.id} text={error?.text} />
      <ErrorLine text={externalError} />
      {favorite !== '' && (
        <SectionText accessibilityLiveRegion="polite" style={[styles.favorite, { color: colors.green }]}>
          {favorite}
        </SectionText>
      )}
    </>
  );
}

function ErrorLine({ text }: { text: string | undefined }) {
  const shown = visibleError(text);
  // The header tells already whether the server answers.
  if (shown === '' || isConnectionNotice(shown, t)) return null;
  return (
    <TransientNotice accessibilityRole="alert" style={g.error}>
      {t(shown)}
    </TransientNotice>
  );
}

const styles = StyleSheet.create({ favorite: { fontSize: uiSize(13) } });
