import { StyleSheet, View } from 'react-native';
import { type Language, language, t } from '@/core/i18n/language';
import { memo } from '../../theme/look';
import { warmTogetherPalette } from '../../theme/warm-palette';
import { SectionText } from '../text/section-text';
import { uiSize } from '../text/ui-scale';
import { BrandText } from './wordmark';

type BrandFooterProps = {
  /** As large as it was designed, whatever the section and the system say. */
  matchIos?: boolean;
  locale?: Language;
};

/** The name of the app and what it is, at the lower end of a page whose content grows. */
export const TogetherBrandHeader = memo(function TogetherBrandHeader({ matchIos = false, locale }: BrandFooterProps) {
  const ownLanguage = locale ?? language();
  const tagline = t('Мессенджер для уютных компаний ♡', [], ownLanguage);
  // The heart never stands alone in a line.
  const line = tagline.replace(' ♡', '\u00a0♡');
  // untranslated: a word of the Russian line, which breaks behind it
  const lines = ownLanguage === 'ru' ? line.replace(' для ', ' для\n') : line;
  return (
    <View testID="together-brand-footer" style={styles.footer}>
      <View testID="together-brand-lockup" style={styles.lockup}>
        <BrandText locale={locale} interactive={false} enlargeAndroid={false} matchIos={matchIos} size={44} />
        <SectionText matchIos={matchIos} style={[styles.tagline, { color: warmTogetherPalette().muted }]}>
          {lines}
        </SectionText>
      </View>
    </View>
  );
});

const styles = StyleSheet.create({
  footer: {
    width: '100%',
    flexShrink: 0,
    marginTop: 'auto',
    paddingHorizontal: uiSize(6),
    paddingTop: uiSize(24),
    paddingBottom: uiSize(12),
  },
  lockup: { flexDirection: 'row', alignItems: 'center', justifyContent: 'center', gap: uiSize(12) },
  tagline: { flexShrink: 1, fontSize: uiSize(13), lineHeight: uiSize(18) },
});
