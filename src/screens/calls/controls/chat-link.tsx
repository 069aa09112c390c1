/*
 * Draws a pill with an icon and a text that hands its press to the caller; where it leads is
 * decided there.
 */
import { Pressable, StyleSheet } from 'react-native';
import { t } from '@/core/i18n/language';
import { Icon } from '@/ui/kit/icons/icon';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { callColors } from '../call-look';

/** Leads to the chat with whom one talks. */
export function ChatLink({ onPress }: { onPress: () => void }) {
  // It needs no label of its own: the text inside names it to a screen reader.
  return (
    <Pressable accessibilityRole="button" onPress={onPress} style={styles.link}>
      <Icon name="chat" size={20} color={callColors.ink} />
      <SectionText style={styles.text}>{t('Открыть переписку')}</SectionText>
    </Pressable>
  );
}

/**
 * The radius is half of the least height, which rounds the ends fully at 44. Neither is scaled, so
 * the target stays 44 high even with small text.
 */
const styles = StyleSheet.create({
  link: {
    flexDirection: 'row',
    alignItems: 'center',
    alignSelf: 'center',
    gap: uiSize(8),
    minHeight: 44,
    paddingHorizontal: uiSize(16),
    borderRadius: 22,
    backgroundColor: callColors.veil,
  },
  text: { fontSize: uiSize(15), fontWeight: '600', color: callColors.ink },
});
