/*
 * Draws the bar above the compose, preview and letter pages: a back button, a title and one
 * control on the right. Going back is left to the screen, so this button follows the same steps as
 * a swipe. On the right stand the actions of an open letter, an empty block if that letter can't
 * be found, or the button that toggles the draft details.
 */
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { IconButton } from '@/ui/kit/icons/icon-button';
import { SectionText } from '@/ui/kit/text/section-text';
import { EnvelopeActions } from '../../actions/envelope-actions';
import { useEnvelopeAppearance } from '../../look/appearance';
import { usePageWidth, useSupportMailboxMetrics } from '../../look/mailbox-sizes';
import type { SupportScreen } from './use-support-screen';

/** Above all pages but the list. */
export function SupportHeader({ screen }: { screen: SupportScreen }) {
  const { mailbox, letter, nameOf, panel, toggle, back } = screen;
  const { page, busy } = mailbox;
  const { head, palette } = useEnvelopeAppearance('support');
  const { s } = useSupportMailboxMetrics();
  // The bar is 58 high on a page 338 wide and grows with it, but never drops below 52: at a width
  // of 300 the product is about 51.5, so 52 is used.
  const unit = usePageWidth() / 338;
  // Used for the icons alone. The title falls back to the same ink but has a colour of its own in
  // the look.
  const color = head.icons ?? palette.ink;
  // All titles are built on each render whichever page is open, so the letter entry must cope with
  // no letter. A letter of one's own names its recipient; a received one shows just the sender's
  // name. The empty list entry lets titles be indexed by any page.
  const titles = {
    list: '',
    compose: t('Новый конверт'),
    preview: t('Предварительный просмотр'),
    letter: letter ? (letter.from === 'me' ? t('Получатель: {0}', [nameOf(letter.peer)]) : nameOf(letter.peer)) : '',
  };
  return (
    <View
      testID="support-mailbox-header"
      style={[styles.header, { minHeight: Math.max(52, 58 * unit), backgroundColor: head.ground }]}
    >
      <IconButton icon="back" size={25} color={color} label={t('Назад')} disabled={busy} onPress={back} />
      <SectionText
        matchIos
        accessibilityRole="header"
        numberOfLines={2}
        style={[
          styles.title,
          { color: head.title ?? palette.ink, fontSize: s(page === 'compose' ? 23 : 19), lineHeight: s(27) },
          head.font && { fontFamily: head.font },
        ]}
      >
        {titles[page]}
      </SectionText>
      {page === 'letter' ? (
        letter ? (
          <EnvelopeActions
            letter={letter}
            color={color}
            onFavorite={() => mailbox.toggleFavorite(letter, true)}
            onDraftSaved={() => void mailbox.refreshSavedDrafts()}
            onRemoved={() => mailbox.go('list')}
          />
        ) : (
          <View style={styles.corner} />
        )
      ) : (
        <IconButton
          icon="more"
          size={23}
          color={color}
          label={t('О конверте')}
          disabled={busy}
          aria-expanded={panel === 'details'}
          onPress={() => toggle('details')}
        />
      )}
    </View>
  );
}

/**
 * The corner fills the place of the missing actions, so the title does not spread to the right
 * edge when a letter is gone.
 */
const styles = StyleSheet.create({
  header: { flexDirection: 'row', alignItems: 'center', gap: 4, paddingHorizontal: 8 },
  corner: { width: 44 },
  title: { flex: 1, fontWeight: '700', textAlign: 'center' },
});
