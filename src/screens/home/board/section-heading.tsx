import type { ReactNode } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';

type SectionHeadingProps = {
  /** Translated. */
  title: string;
  isArranged: boolean;
  isSaving: boolean;
  onFinish: () => void;
  /** What stands beside the title while nothing is being arranged. */
  children?: ReactNode;
};

/** The title of one part of the board. Its height never changes, or everything below would jump at a hold. */
export function SectionHeading({ title, isArranged, isSaving, onFinish, children }: SectionHeadingProps) {
  return (
    <View style={styles.row}>
      <View style={styles.words}>
        <SectionText accessibilityRole="header" numberOfLines={1} style={looks.title}>
          {title}
        </SectionText>
        {isArranged && (
          <SectionText accessibilityLiveRegion="polite" numberOfLines={1} adjustsFontSizeToFit style={looks.note}>
            {t(isSaving ? 'Сохраняем…' : 'Перетащите за «⠿». «−» — убрать.')}
          </SectionText>
        )}
      </View>
      {isArranged ? (
        <Pressable
          accessibilityRole="button"
          accessibilityLabel={t('Готово: ') + title}
          disabled={isSaving}
          onPress={onFinish}
          style={styles.done}
        >
          <SectionText style={looks.done}>{t('Готово')}</SectionText>
        </Pressable>
      ) : (
        children
      )}
    </View>
  );
}

const looks = themedStyles(() => ({
  title: { fontSize: uiSize(19), lineHeight: uiSize(25), fontWeight: '700', color: colors.ink },
  note: { fontSize: uiSize(12), lineHeight: uiSize(16), color: colors.muted },
  done: { fontSize: uiSize(16), fontWeight: '600', color: colors.blue },
}));

const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center', gap: uiSize(10), height: uiSize(44) },
  words: { flex: 1 },
  done: { justifyContent: 'center', minHeight: uiSize(44), paddingHorizontal: uiSize(8) },
});
