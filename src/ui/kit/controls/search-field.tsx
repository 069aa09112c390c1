/*
 * Draws a search field that keeps no text of its own. What is typed goes out through `onChange`
 * and is seen once the caller hands it back as `query`. The cross and the device's “back” both end
 * a search by reporting the empty text, and the cross is there only while something is typed.
 */
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { Icon } from '../icons/icon';
import { CloseButton } from '../icons/icon-button';
import { SectionTextInput } from '../text/section-text';
import { uiSize } from '../text/ui-scale';
import { useBackRequest } from '../windows/back-request';

type SearchFieldProps = {
  /** Translated, as `placeholder`. */
  label: string;
  placeholder: string;
  query: string;
  /**
   * Also called with the empty text, which means that the search has ended.
   */
  onChange: (query: string) => void;
};

/** Where a list of the home screen is searched. The device's “back” ends the search first. */
export function SearchField({ label, placeholder, query, onChange }: SearchFieldProps) {
  useBackRequest(query !== '', () => onChange(''));
  return (
    <View style={looks.field}>
      <Icon name="search" size={20} color={colors.muted} />
      <SectionTextInput
        value={query}
        placeholder={placeholder}
        placeholderTextColor={colors.muted}
        accessibilityLabel={label}
        autoCorrect={false}
        returnKeyType="search"
        onChangeText={onChange}
        style={[styles.input, { color: colors.ink }]}
      />
      {query !== '' && <CloseButton size={18} label={t('Очистить поиск')} onPress={() => onChange('')} />}
    </View>
  );
}

const looks = themedStyles(() => ({
  field: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: uiSize(10),
    minHeight: uiSize(48),
    paddingLeft: uiSize(14),
    borderWidth: 1,
    borderRadius: uiSize(16),
    borderColor: colors.line,
    backgroundColor: colors.search,
  },
}));

/**
 * Made once, when the module loads, so it holds no colour: the ink is added at each drawing.
 */
const styles = StyleSheet.create({
  input: { flex: 1, minHeight: uiSize(46), fontSize: uiSize(16) },
});
