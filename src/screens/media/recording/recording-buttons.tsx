/*
 * Draws the round buttons that stand beside a recording: cancel, send and the one for round
 * videos. Each passes its label, icon and size to one shared button, which picks the colours and
 * dims itself when disabled. None keeps state; a press goes straight to the caller's `onPress`.
 */
import { StyleSheet } from 'react-native';
import { t } from '@/core/i18n/language';
import { TutorialTarget } from '@/screens/shell/tutorial-targets';
import type { IconName } from '@/ui/kit/icons/icon';
import { IconButton } from '@/ui/kit/icons/icon-button';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { colors } from '@/ui/theme/themed-styles';

export function VoiceRecordingCancel({ onPress }: { onPress: () => void }) {
  return <RecordingButton label={t('Удалить аудиозапись')} icon="close" size={23} onPress={onPress} />;
}

type VoiceRecordingSendProps = { onPress: () => void; disabled: boolean; label?: string };

/**
 * `label` replaces the default where the recording isn't simply sent, as in the envelope recorder.
 */
export function VoiceRecordingSend({ onPress, disabled, label }: VoiceRecordingSendProps) {
  return (
    <RecordingButton
      label={label ?? t('Отправить аудиозапись')}
      icon="send"
      size={22}
      accented
      disabled={disabled}
      onPress={onPress}
    />
  );
}

/** Opens the recorder of round videos. */
export function ReelButton({ disabled, onPress }: { disabled: boolean; onPress: () => void }) {
  // The tutorial target is enabled only while the button itself can be pressed.
  return (
    <TutorialTarget kind="reel" enabled={!disabled}>
      <RecordingButton
        label={t('Записать круглое видео')}
        icon="reel"
        size={29}
        shrinks
        disabled={disabled}
        onPress={onPress}
      />
    </TutorialTarget>
  );
}

type RecordingButtonProps = {
  label: string;
  icon: IconName;
  size: number;
  accented?: boolean;
  /** While it is pressed. */
  shrinks?: boolean;
  disabled?: boolean;
  onPress: () => void;
};

function RecordingButton(props: RecordingButtonProps) {
  const { label, icon, size, accented = false, shrinks = false, disabled = false, onPress } = props;
  // Worked out at each render, because the style sheet below is created just once, when the module
  // loads.
  const look = accented
    ? { backgroundColor: colors.blue, borderColor: colors.blue }
    : { backgroundColor: colors.composer, borderColor: colors.composerBorder };
  return (
    <IconButton
      icon={icon}
      size={size}
      color={accented ? '#ffffff' : colors.composerInk}
      label={label}
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [styles.button, look, pressed && shrinks && styles.pressed, disabled && styles.off]}
    />
  );
}

/**
 * The radius is half the side, 22 of 44, which makes the button a circle. The border has a colour
 * in both looks, so its width never changes the size.
 */
const styles = StyleSheet.create({
  button: { width: chatUiSize(44), height: chatUiSize(44), borderWidth: 1, borderRadius: chatUiSize(22) },
  pressed: { transform: [{ scale: 0.94 }] },
  off: { opacity: 0.4 },
});
