/*
 * A checkbox row made of a text mark and a label, which the caller controls: a press only reports,
 * and the mark changes when `isTicked` does.
 */
import { Pressable, StyleSheet } from 'react-native';
import { choiceProps } from '@/ui/kit/controls/choice-props';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors } from '@/ui/theme/themed-styles';

type TickProps = {
  label: string;
  isTicked: boolean;
  onPress: () => void;
  disabled?: boolean;
  /**
   * Used as given, while `size` goes through `uiSize`. It is a minimum, so a label of several
   * lines makes the row higher.
   */
  minHeight?: number;
  /** How large the mark is, in design units. */
  size?: number;
};

/** Something to agree to or to confirm. */
export function Tick({ label, isTicked, onPress, disabled = false, minHeight = 44, size = 22 }: TickProps) {
  // The label is set on the whole row, so that a screen reader takes the state from the checkbox
  // props and not from the mark's character.
  return (
    <Pressable
      {...choiceProps('checkbox', isTicked)}
      accessibilityLabel={label}
      disabled={disabled}
      onPress={onPress}
      style={[styles.row, { minHeight }, disabled && styles.disabled]}
    >
      <SectionText matchIos style={{ fontSize: uiSize(size), lineHeight: uiSize(size + 4), color: colors.blue }}>
        {isTicked ? '☑' : '☐'}
      </SectionText>
      <SectionText style={[g.small, styles.label, { color: colors.ink }]}>{label}</SectionText>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center', gap: uiSize(9) },
  label: { flex: 1 },
  disabled: { opacity: 0.6 },
});
