/*
 * A labelled button in the shared pill style for use on top of a picture, which changes its look
 * while pressed and fades when disabled.
 */
import { Pressable } from 'react-native';
import { SectionText } from '@/ui/kit/text/section-text';
import { onPicture } from './white-text';

type PillButtonProps = { label: string; color?: string; disabled?: boolean; onPress: () => void };

export function PillButton({ label, color, disabled = false, onPress }: PillButtonProps) {
  // A given `color` comes after the shared text style and so overrides it.
  return (
    <Pressable
      accessibilityRole="button"
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [onPicture.pill, pressed && onPicture.pressed, disabled && onPicture.faded]}
    >
      <SectionText style={[onPicture.text, color !== undefined && { color }]}>{label}</SectionText>
    </Pressable>
  );
}
