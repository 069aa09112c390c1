/*
 * Provides the search field for contacts and the text that takes the place of an empty list. The
 * field is controlled: each change goes to the parent through onChange and appears only once it
 * comes back as query. Neither component keeps state of its own, but both call the language and
 * theme hooks, as their words and colours are looked up while they render.
 */
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import { Icon } from '@/ui/kit/icons/icon';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText, SectionTextInput } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useThemePreference } from '@/ui/theme/theme-preference';
import { colors, themedStyles } from '@/ui/theme/themed-styles';

/**
 * The button that clears is drawn for any text, even a single space, and reports an empty string
 * just as deleting by hand would. The parent needs no separate handler for it.
 */
export function ContactSearch({ query, onChange }: { query: string; onChange: (text: string) => void }) {
  // Only the call matters here, not what it returns, and the same goes for the theme below. They
  // have to stay ahead of the markup that uses t and colors.
  useLanguage();
  useThemePreference();
  return (
    <View style={looks.field}>
      <Icon name="search" size={20} color={colors.muted} />
      <SectionTextInput
        value={query}
        placeholder={t('Найти близкого')}
        placeholderTextColor={colors.muted}
        accessibilityLabel={t('Поиск собеседника')}
        autoCorrect={false}
        returnKeyType="search"
        onChangeText={onChange}
        style={[styles.input, { color: colors.ink }]}
      />
      {query !== '' && (
        <Pressable
          accessibilityRole="button"
          accessibilityLabel={t('Очистить поиск')}
          hitSlop={uiSize(10)}
          onPress={() => onChange('')}
          style={styles.clear}
        >
          <Icon name="close" size={18} color={colors.muted} />
        </Pressable>
      )}
    </View>
  );
}

/** Stands for the contacts of somebody who has none. */
export function EmptyBoard() {
  // Takes no props, so nothing from the parent would tell it of another language or theme.
  useLanguage();
  useThemePreference();
  return (
    <View style={styles.empty}>
      <Icon name="heart" size={54} color={colors.blue} />
      <SectionText accessibilityRole="header" style={[g.heading, styles.centred]}>
        {t('Здесь будут ваши близкие')}
      </SectionText>
      <SectionText style={[g.body, styles.centred]}>
        {t('Нажмите «+» вверху и пригласите первого человека.')}
      </SectionText>
    </View>
  );
}

/**
 * The frame takes its colours from the theme; the input gets its ink colour inline, because its
 * other styles are in the plain sheet.
 */
const looks = themedStyles(() => ({
  field: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: uiSize(10),
    minHeight: uiSize(48),
    paddingHorizontal: uiSize(14),
    borderWidth: 1,
    borderRadius: uiSize(16),
    borderColor: colors.line,
    backgroundColor: colors.search,
  },
}));

/**
 * The input is a little lower than the field, 46 against 48, which leaves room for the border of 1
 * on either side.
 */
const styles = StyleSheet.create({
  input: { flex: 1, minHeight: uiSize(46), fontSize: uiSize(16) },
  clear: { minHeight: uiSize(32), justifyContent: 'center' },
  empty: { alignItems: 'center', gap: uiSize(10), paddingVertical: uiSize(48), paddingHorizontal: uiSize(16) },
  centred: { textAlign: 'center' },
});
