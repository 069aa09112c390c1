/*
 * Draws a pressable row of an icon and its text, both in one colour: that of errors for a
 * dangerous action, otherwise blue. While disabled it takes no presses and stays as faded as it is
 * during a press.
 */
import type { ReactNode } from 'react';
import { Pressable, StyleSheet } from 'react-native';
import { Icon, type IconName } from '@/ui/kit/icons/icon';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors } from '@/ui/theme/themed-styles';

type ArchiveButtonProps = {
  icon: IconName;
  danger?: boolean;
  disabled: boolean;
  onPress: () => void;
  children: ReactNode;
};

/** What can be done with files: an icon and its name. */
export function ArchiveButton({ icon, danger = false, disabled, onPress, children }: ArchiveButtonProps) {
  const color = danger ? colors.errorInk : colors.blue;
  return (
    <Pressable
      accessibilityRole="button"
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [styles.button, (pressed || disabled) && styles.faded]}
    >
      <Icon name={icon} size={18} color={color} />
      <SectionText style={[styles.buttonText, { color }]}>{children}</SectionText>
    </Pressable>
  );
}

/**
 * The least height is a plain 44 that doesn't go through uiSize as the other sizes do. flexShrink
 * lets a long name wrap within the row.
 */
const styles = StyleSheet.create({
  button: { flexDirection: 'row', alignItems: 'center', gap: uiSize(7), minHeight: 44 },
  buttonText: { flexShrink: 1, fontSize: uiSize(14), fontWeight: '600' },
  faded: { opacity: 0.5 },
});
