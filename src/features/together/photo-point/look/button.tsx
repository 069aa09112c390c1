import type { ReactNode } from 'react';
import { Pressable, type StyleProp, StyleSheet, type ViewStyle } from 'react-native';
import { choiceProps, pressedProps } from '@/ui/kit/controls/choice-props';
import { uiSize } from '@/ui/kit/text/ui-scale';

export type PhotoPointButtonProps = {
  id?: string | undefined;
  label: string;
  onPress: () => void;
  disabled?: boolean | undefined;
  /** Whether it has opened what it opens. */
  isExpanded?: boolean | undefined;
  isSelected?: boolean | undefined;
  /** One choice among several, or a box to tick; `isSelected` says whether it is. */
  choice?: 'radio' | 'checkbox' | undefined;
  /** Without it the button is as large as a finger needs it. */
  style?: StyleProp<ViewStyle>;
  children?: ReactNode;
};

/** Whatever can be pressed on these pages. */
export function PhotoPointButton(props: PhotoPointButtonProps) {
  const { id, label, onPress, disabled = false, isExpanded, isSelected, choice, style, children } = props;
  return (
    <Pressable
      accessibilityRole="button"
      aria-expanded={isExpanded}
      {...(choice ? choiceProps(choice, !!isSelected) : pressedProps(isSelected))}
      testID={id}
      accessibilityLabel={label}
      disabled={disabled}
      onPress={onPress}
      style={[style ?? styles.button, disabled && styles.faded]}
    >
      {children}
    </Pressable>
  );
}

const styles = StyleSheet.create({
  button: { minWidth: uiSize(44), minHeight: uiSize(44), alignItems: 'center', justifyContent: 'center' },
  faded: { opacity: 0.55 },
});
