/*
 * A text input on the paper surface of the look. It keeps no text itself: value comes from the
 * caller, and each change goes back through onChange.
 */
import { StyleSheet, View } from 'react-native';
import { SectionTextInput } from '@/ui/kit/text/section-text';
import { useChallengeLook, useUnits } from './challenge-look';
import { ChallengeSurface } from './surface';

type FieldProps = {
  id: string;
  /** Translated: is read out, and stands in it as long as it is empty, unless there is an example for that. */
  label: string;
  example?: string;
  value: string;
  onChange: (text: string) => void;
  maxLength: number;
  /** For several lines. */
  isLong?: boolean;
  disabled?: boolean;
};

export function ChallengeField({
  id,
  label,
  example = label,
  value,
  onChange,
  maxLength,
  isLong = false,
  disabled = false,
}: FieldProps) {
  // Must be a six-digit hex colour: the placeholder appends 99 to it as the alpha channel, which
  // makes it 60 percent opaque.
  const { paperInk } = useChallengeLook();
  const unit = useUnits();
  // On a page 380 wide, where a unit is 2, a long field is at least 88 high and a usual one 50; on
  // narrow pages the floor of 44 holds.
  return (
    <View style={{ minHeight: Math.max(44, unit(isLong ? 44 : 25)) }}>
      <ChallengeSurface kind="paper" />
      <SectionTextInput
        matchIos
        testID={id}
        accessibilityLabel={label}
        placeholder={example}
        placeholderTextColor={`${paperInk}99`}
        value={value}
        onChangeText={onChange}
        maxLength={maxLength}
        multiline={isLong}
        editable={!disabled}
        style={[styles.input, { padding: unit(6), fontSize: unit(9), color: paperInk }, isLong && styles.long]}
      />
    </View>
  );
}

const styles = StyleSheet.create({ input: { flex: 1, minWidth: 0 }, long: { textAlignVertical: 'top' } });
