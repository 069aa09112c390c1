import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { Icon } from '@/ui/kit/icons/icon';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors } from '@/ui/theme/themed-styles';

/** Stands for the contacts of somebody who has none yet. */
export function FirstContact() {
  return (
    <View style={styles.words}>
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

const styles = StyleSheet.create({
  words: {
    alignItems: 'center',
    gap: uiSize(10),
    // Above lies the first hint, which leads to the button that is spoken of.
    paddingTop: uiSize(160),
    paddingBottom: uiSize(64),
    paddingHorizontal: uiSize(16),
  },
  centred: { textAlign: 'center' },
});
