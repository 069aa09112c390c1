/*
 * Draws a small muted label with a swipe icon beside it, while a screen reader gets the whole
 * instruction as the name of one image.
 */
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { Icon } from '@/ui/kit/icons/icon';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors } from '@/ui/theme/themed-styles';

/** Says which way a contact is swiped to become a favourite. */
export function FavoriteSwipeHint({ enlarged = false, compact = false }: { enlarged?: boolean; compact?: boolean }) {
  // Text size, icon size and gap. `compact` wins when both flags are set: 10, 18 and 3, not 14, 24
  // and 7.
  const [text, icon, gap] = compact ? [10, 18, 3] : enlarged ? [14, 24, 7] : [12, 22, 7];
  return (
    <View
      accessible
      role="img"
      aria-label={t('Смахните вправо, чтобы добавить в избранное')}
      style={[styles.hint, { gap: uiSize(gap) }]}
    >
      <SectionText
        numberOfLines={compact ? 1 : undefined}
        adjustsFontSizeToFit={compact}
        style={[styles.text, { fontSize: uiSize(text), color: colors.muted }]}
      >
        {t('в избранное')}
      </SectionText>
      <Icon name="swipeRight" size={icon} color={colors.muted} />
    </View>
  );
}

/**
 * Both may shrink, so a narrow row squeezes the text first.
 */
const styles = StyleSheet.create({
  hint: { flexDirection: 'row', alignItems: 'center', flexShrink: 1 },
  text: { flexShrink: 1 },
});
