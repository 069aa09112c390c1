/*
 * Draws the first choice between a new account, a sign-in and, where the caller passes
 * `onRestore`, a backup. These buttons only call back; the page's own work is to open web
 * addresses. `open` serves both the web application button and the website link, and their
 * failures share one notice line. The website link appears only in Russian, and only if
 * `websiteAddress` accepts the configured address.
 */
import { Pressable, StyleSheet } from 'react-native';
import { failureText } from '@/core/i18n/failure-text';
import { language, t } from '@/core/i18n/language';
import { RIVU_WEBSITE } from '@/net/deployment';
import { openLink } from '@/platform/open-link';
import { Button } from '@/ui/kit/controls/button';
import { linkProps } from '@/ui/kit/controls/link-props';
import { useNotice } from '@/ui/kit/hooks/use-task';
import { PlainView } from '@/ui/kit/light/plain-view';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors } from '@/ui/theme/themed-styles';
import { NoticeLine } from '../look/notices';
import { WebApplicationButton } from './web-application-button';

type AccountStartMenuProps = {
  compact?: boolean;
  onCreate: () => void;
  onLogin: () => void;
  /** Not for somebody whose profile is on this device: nothing may take its place. */
  onRestore?: (() => void) | undefined;
};

/** The first page for somebody who isn't signed in. */
export function AccountStartMenu({ compact = false, onCreate, onLogin, onRestore }: AccountStartMenuProps) {
  const website = websiteAddress(RIVU_WEBSITE);
  const [notice, say] = useNotice();
  const open = (address: string) => {
    // Removes the last failure first, or it would still be read after a later try that works.
    say('');
    // The failure has to be caught here, because `open` returns nothing that a caller could wait
    // for.
    openLink(address).catch(error => say(failureText(error)));
  };
  return (
    <PlainView style={styles.menu}>
      <SectionText accessibilityRole="header" style={g.title}>
        {t('Начнём общаться')}
      </SectionText>
      <SectionText style={g.body}>{t('Впервые здесь? Создайте аккаунт. Уже регистрировались — войдите.')}</SectionText>
      <Button compact={compact} onPress={onCreate}>
        {t('Создать аккаунт')}
      </Button>
      <Button compact={compact} secondary onPress={onLogin}>
        {t('Войти')}
      </Button>
      {onRestore && (
        <Button compact={compact} secondary onPress={onRestore}>
          {t('Восстановить из копии')}
        </Button>
      )}
      <WebApplicationButton compact={compact} open={open} />
      <NoticeLine notice={notice} />
      {language() === 'ru' && website && (
        <Pressable {...linkProps(() => open(website.href))} accessibilityLabel={website.host} style={styles.website}>
          <SectionText style={[styles.host, { color: colors.muted }]}>{website.host}</SectionText>
        </Pressable>
      )}
    </PlainView>
  );
}

/** The address of a public page; nothing for any that isn't safe to send people to. */
function websiteAddress(text: string): URL | undefined {
  // `new URL` throws on a text that is no complete address, such as a host without a scheme, and
  // that would break the drawing of the whole page.
  const address = URL.canParse(text) ? new URL(text) : undefined;
  // An address that carries a user name or a password is refused even with `https:`. For a missing
  // address the first comparison is already false, so the two reads after it need no check of
  // their own.
  const isPublic = address?.protocol === 'https:' && !address.username && !address.password;
  return isPublic ? address : undefined;
}

/**
 * The menu grows to the height it is given, and the automatic top margin takes up what is left,
 * which puts the website link at the bottom.
 */
const styles = StyleSheet.create({
  menu: { flexGrow: 1, gap: uiSize(18) },
  website: {
    minHeight: 44,
    marginTop: 'auto',
    paddingTop: uiSize(10),
    alignItems: 'center',
    justifyContent: 'flex-end',
  },
  host: { fontSize: uiSize(14), textDecorationLine: 'underline' },
});
