/*
 * Draws a round button that calls `onPress`, and dims and locks it while `disabled`.
 */
import { Pressable, StyleSheet } from 'react-native';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import { Icon } from '@/ui/kit/icons/icon';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { colors } from '@/ui/theme/themed-styles';

/** Opens the recorder of round videos. */
export function ReelButton({ disabled, onPress }: { disabled: boolean; onPress: () => void }) {
  useLanguage();
  // The label and the colours are looked up anew in each render, unlike the sizes in `styles`.
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={t('Записать круглое видео')}
      accessibilityState={{ disabled }}
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [
        styles.button,
        { backgroundColor: colors.composer, borderColor: colors.composerBorder },
        pressed && styles.pressed,
        disabled && styles.off,
      ]}
    >
      <Icon name="reel" size={29} color={colors.composerInk} />
    </Pressable>
  );
}

/**
 * Computed once, as the module loads. The radius is half of the side, 22 of 44, which makes the
 * square a circle.
 */
const styles = StyleSheet.create({
  button: {
    width: chatUiSize(44),
    height: chatUiSize(44),
    alignItems: 'center',
    justifyContent: 'center',
    borderWidth: 1,
    borderRadius: chatUiSize(22),
  },
  pressed: { transform: [{ scale: 0.94 }] },
  off: { opacity: 0.4 },
});
