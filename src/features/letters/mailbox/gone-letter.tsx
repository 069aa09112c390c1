/*
 * Replaces the content of a letter that no longer exists with a short notice and one button that
 * calls `onBack`. Nothing is loaded or changed here; leaving the page is up to the caller.
 */
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import type { SocialLetter } from '@/model/letters/social-letter';
import { SectionText } from '@/ui/kit/text/section-text';
import { useEnvelopeAppearance } from '../look/appearance';
import { SupportMailboxButton } from '../look/mailbox-button';

/** The page of a letter that was taken back, or deleted, while it was open. */
export function GoneLetter({ mode, onBack }: { mode: SocialLetter['mode']; onBack: () => void }) {
  // Both come from the look set for this mode: `palette` colours the words and the button, `id`
  // tells the button which look to draw.
  const { id, palette } = useEnvelopeAppearance(mode);
  return (
    <View style={styles.page}>
      <SectionText matchIos role="status" style={[styles.words, { color: palette.ink }]}>
        {t('Этот конверт удалён.')}
      </SectionText>
      <SupportMailboxButton
        secondary
        label={t('Вернуться к конвертам')}
        palette={palette}
        lookId={id}
        treatment="read"
        onPress={onBack}
      />
    </View>
  );
}

const styles = StyleSheet.create({
  page: { gap: 20, paddingTop: 64 },
  words: { fontSize: 20, lineHeight: 26, textAlign: 'center' },
});
