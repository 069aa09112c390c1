import { Pressable, StyleSheet, View } from 'react-native';
import { pressedProps } from '@/ui/kit/controls/choice-props';
import { Icon, type IconName } from '@/ui/kit/icons/icon';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { callColors } from '../call-look';

type CallControlProps = {
  icon: IconName;
  /** Both are translated. What the button does, for those who can't see it, and the word below it. */
  label: string;
  caption: string;
  onPress: () => void;
  /** The diameter, in design units. */
  size?: number;
  look?: 'plain' | 'end' | 'accept';
  /** For a button that is on or off. */
  isChosen?: boolean;
  isDisabled?: boolean;
};

const fills = { plain: callColors.plain, end: callColors.red, accept: callColors.green };

/** A round button of a call, with its word below. */
export function CallControl(props: CallControlProps) {
  const { icon, label, caption, onPress, size = 78, look = 'plain', isChosen, isDisabled = false } = props;
  const circle = {
    width: uiSize(size),
    height: uiSize(size),
    borderRadius: uiSize(size / 2),
    backgroundColor: isChosen ? callColors.chosen : fills[look],
  };
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={label}
      {...pressedProps(isChosen)}
      disabled={isDisabled}
      onPress={onPress}
      style={({ pressed }) => [styles.control, { width: uiSize(size + 22) }, (pressed || isDisabled) && styles.faded]}
    >
      <View style={[styles.circle, circle]}>
        <Icon name={icon} size={size * 0.4} color={isChosen ? callColors.chosenInk : callColors.ink} />
      </View>
      <SectionText numberOfLines={1} style={styles.caption}>
        {caption}
      </SectionText>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  control: { alignItems: 'center', gap: uiSize(7) },
  circle: { alignItems: 'center', justifyContent: 'center' },
  caption: { fontSize: uiSize(13), lineHeight: uiSize(17), color: callColors.ink },
  faded: { opacity: 0.5 },
});
