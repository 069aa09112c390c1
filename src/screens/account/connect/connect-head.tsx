import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { HomeLogo } from '@/ui/kit/brand/home-logo';
import { TouchReach } from '@/ui/kit/controls/touch-reach';
import { Icon } from '@/ui/kit/icons/icon';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useContactEntryTheme } from '../look/entry-look';

type ConnectHeadProps = { onHome: () => void; onBack: () => void; disabled?: boolean };

/** The way home, and below it the way back. */
export function ConnectHead({ onHome, onBack, disabled = false }: ConnectHeadProps) {
  const { blue } = useContactEntryTheme();
  return (
    <View>
      <HomeLogo onPress={onHome} />
      <Pressable
        accessibilityRole="button"
        accessibilityLabel={t('Назад')}
        disabled={disabled}
        hitSlop={{ top: reach, bottom: reach }}
        onPress={onBack}
        style={styles.back}
      >
        <TouchReach reach={reach} />
        <Icon name="back" size={18} color={blue} />
        <SectionText matchIos style={[styles.text, { color: blue }]}>
          {t('Назад')}
        </SectionText>
      </Pressable>
    </View>
  );
}

const HEIGHT = uiSize(36);
/** A finger needs 44 units. */
const reach = Math.max(0, (44 - HEIGHT) / 2);

const styles = StyleSheet.create({
  back: {
    alignSelf: 'flex-start',
    flexDirection: 'row',
    alignItems: 'center',
    gap: uiSize(6),
    minHeight: HEIGHT,
    paddingRight: uiSize(12),
  },
  text: { fontSize: uiSize(15), lineHeight: uiSize(20), fontWeight: '600' },
});
