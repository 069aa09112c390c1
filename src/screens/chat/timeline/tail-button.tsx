/*
 * Draws one round-cornered button over the timeline, which serves for both directions. `isUp`
 * changes its label and colour and turns it round, while the caller decides where it stands from
 * the top, what a press does and whether it can be pressed.
 */
import { Pressable, StyleSheet } from 'react-native';
import { t } from '@/core/i18n/language';
import { TouchReach } from '@/ui/kit/controls/touch-reach';
import { Icon } from '@/ui/kit/icons/icon';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { colors } from '@/ui/theme/themed-styles';

type ChatTailButtonProps = { onPress: () => void; isUp?: boolean; disabled?: boolean; top?: number };

/** Leads back to the newest messages, or up to one that came late. */
export function ChatTailButton({ onPress, isUp, disabled = false, top = chatUiSize(10) }: ChatTailButtonProps) {
  // Later styles win over earlier ones, so the blue of `isUp` replaces the dark ground of
  // `button`. It is read with each drawing, whereas the style sheet is made once.
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={t(isUp ? 'Новое сообщение' : 'В конец чата')}
      disabled={disabled}
      hitSlop={chatUiSize(6)}
      onPress={onPress}
      style={[styles.button, { top }, isUp && [styles.up, { backgroundColor: colors.blue }], disabled && styles.faded]}
    >
      <TouchReach reach={chatUiSize(6)} />
      <Icon name="chatBottom" size={18} color="#ffffff" />
    </Pressable>
  );
}

/**
 * `top` is missing from `button` because it comes from the props.
 */
const styles = StyleSheet.create({
  button: {
    position: 'absolute',
    right: chatUiSize(10),
    zIndex: 5,
    width: chatUiSize(28),
    height: chatUiSize(42),
    alignItems: 'center',
    justifyContent: 'center',
    borderWidth: 1,
    borderColor: '#ffffff',
    // Light bubbles pass below it.
    backgroundColor: '#1b2c3c80',
    borderRadius: chatUiSize(9),
  },
  up: { transform: [{ rotate: '180deg' }] },
  faded: { opacity: 0.45 },
});
