/*
 * Puts an icon and one translated sentence below the notices it is given, with no state or actions
 * of its own.
 */
import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import { Icon } from '@/ui/kit/icons/icon';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useThemePreference } from '@/ui/theme/theme-preference';
import { colors } from '@/ui/theme/themed-styles';

/** Stands where chats of several people will be. */
export function CommonChats({ notices }: { notices: ReactNode }) {
  // This hook and the next are called without using their results: they tie the component to the
  // language and the theme. The sentence and the icon's colour are both read while drawing, so
  // without a new render they would stay as they were.
  useLanguage();
  useThemePreference();
  return (
    <View style={styles.body}>
      {notices}
      <View style={styles.words}>
        <Icon name="chat" size={54} color={colors.blue} />
        <SectionText style={[g.body, styles.centred]}>
          {t('Общие чаты появятся в одном из следующих обновлений.')}
        </SectionText>
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  body: { flex: 1, gap: uiSize(12), paddingHorizontal: uiSize(18), paddingVertical: uiSize(12) },
  words: { alignItems: 'center', gap: uiSize(10), paddingVertical: uiSize(64), paddingHorizontal: uiSize(16) },
  centred: { textAlign: 'center' },
});
