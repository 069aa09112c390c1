/*
 * Draws a row with the number and total size of a chat's files, and a chevron that shows whether
 * their list is open. It is controlled from outside: `expanded` comes in as a prop and a tap only
 * calls `onPress`, so the owner must change the value for the row to change.
 */
import { Pressable, StyleSheet, View } from 'react-native';
import { fileSize } from '@/core/formats/attachment';
import { t } from '@/core/i18n/language';
import { Icon } from '@/ui/kit/icons/icon';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';

/** Opens and closes the files of a chat. */
export function ChatFilesButton(props: { count: number; bytes: number; expanded: boolean; onPress: () => void }) {
  // The spoken label is the title alone, without count or size, so the button keeps one name while
  // files come and go. The group chat test looks a button up by that exact name.
  const { count, bytes, expanded, onPress } = props;
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={t('Файлы в переписке')}
      aria-expanded={expanded}
      onPress={onPress}
      style={({ pressed }) => [looks.opener, pressed && styles.faded]}
    >
      <Icon name="file" size={24} color={colors.blue} />
      <View style={styles.words}>
        <SectionText style={looks.heading}>{t('Файлы в переписке')}</SectionText>
        <SectionText style={looks.count}>{`${count} · ${fileSize(bytes)}`}</SectionText>
      </View>
      <View style={expanded && styles.turned}>
        <Icon name="chevron" size={20} color={colors.muted} />
      </View>
    </Pressable>
  );
}

const looks = themedStyles(() => ({
  opener: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: uiSize(12),
    minHeight: uiSize(56),
    paddingHorizontal: uiSize(16),
    paddingVertical: uiSize(8),
    borderRadius: uiSize(16),
    borderWidth: uiSize(1),
    borderColor: colors.line,
  },
  heading: { fontSize: uiSize(15), lineHeight: uiSize(21), fontWeight: '600', color: colors.ink },
  count: { flexShrink: 1, fontSize: uiSize(13), lineHeight: uiSize(18), color: colors.muted },
}));

/**
 * Free of theme colours, so these can be built once on import. `turned` sits on a wrapper round
 * the chevron and turns it by a quarter; when closed, the style is `false`, which React Native
 * ignores.
 */
const styles = StyleSheet.create({
  words: { flex: 1 },
  turned: { transform: [{ rotate: '90deg' }] },
  faded: { opacity: 0.5 },
});
