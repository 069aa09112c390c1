import { Pressable, StyleSheet } from 'react-native';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
import { Icon } from '@/ui/kit/icons/icon';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { colors } from '@/ui/theme/themed-styles';

export function VoiceRecordingCancel({ onPress }: { onPress: () => void }) {
  useLanguage();
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={t('Удалить аудиозапись')}
      onPress={onPress}
      style={[styles.button, { backgroundColor: colors.composer, borderColor: colors.composerBorder }]}
    >
      <Icon name="close" size={23} color={colors.composerInk} />
    </Pressable>
  );
}

type VoiceRecordingSendProps = { onPress: () => void; disabled: boolean; label?: string };

export function VoiceRecordingSend({ onPress, disabled, label }: VoiceRecordingSendProps) {
  useLanguage();
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={label ?? t('Отправить аудиозапись')}
      disabled={disabled}
      onPress={onPress}
      style={[styles.button, { backgroundColor: colors.blue, borderColor: colors.blue }, disabled && styles.off]}
    >
      <Icon name="send" size={22} color="#ffffff" />
    </Pressable>
  );
}

const styles = StyleSheet.create({
  button: {
    width: chatUiSize(44),
    height: chatUiSize(44),
    alignItems: 'center',
    justifyContent: 'center',
    borderWidth: 1,
    borderRadius: chatUiSize(22),
  },
  off: { opacity: 0.4 },
});
