import { Pressable } from 'react-native';
import { colors, themedStyles } from '../../theme/themed-styles';
import { SectionText } from '../text/section-text';
import { uiSize } from '../text/ui-scale';
import { pressedProps } from './choice-props';

type ChipProps = {
  /** Translated. */
  children: string;
  /** One of several that is in force. */
  isChosen?: boolean;
  /** What people mostly press here: it looks like a chosen one. */
  isMain?: boolean;
  disabled?: boolean;
  /** Read out in place of the text. */
  label?: string;
  onPress: () => void;
};

/** A small button beside others of its kind. */
export function Chip({ children, isChosen, isMain, disabled = false, label, onPress }: ChipProps) {
  const isFilled = isMain || isChosen;
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={label ?? children}
      {...pressedProps(isChosen)}
      disabled={disabled}
      onPress={onPress}
      style={[looks.chip, isFilled && looks.chosen, disabled && looks.faded]}
    >
      <SectionText style={[looks.text, isFilled && looks.chosenText]}>{children}</SectionText>
    </Pressable>
  );
}

const looks = themedStyles(() => ({
  chip: {
    minHeight: uiSize(44),
    alignItems: 'center',
    justifyContent: 'center',
    paddingHorizontal: uiSize(14),
    borderRadius: uiSize(22),
    backgroundColor: colors.search,
  },
  chosen: { backgroundColor: colors.blue },
  faded: { opacity: 0.45 },
  text: { fontSize: uiSize(13), fontWeight: '600', color: colors.ink },
  chosenText: { color: colors.onAccent },
}));
