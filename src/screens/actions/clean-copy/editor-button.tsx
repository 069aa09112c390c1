import { Pressable, StyleSheet } from 'react-native';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors } from '@/ui/theme/themed-styles';

type EditorButtonProps = { id: string; title: string; accented?: boolean; disabled?: boolean; onPress: () => void };

/** A button of the editor, low enough to leave the room to the photo. */
export function EditorButton({ id, title, accented = false, disabled = false, onPress }: EditorButtonProps) {
  return (
    <Pressable
      testID={`clean-copy-${id}`}
      accessibilityRole="button"
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [
        styles.button,
        { backgroundColor: accented ? colors.blue : colors.blueLight },
        (pressed || disabled) && styles.faded,
      ]}
    >
      <SectionText style={[styles.title, { color: accented ? colors.onAccent : colors.blue }]}>{title}</SectionText>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  button: {
    // Side by side all are as wide: a long word of another language fits then.
    flexGrow: 1,
    flexBasis: 0,
    minWidth: 44,
    minHeight: 46,
    alignItems: 'center',
    justifyContent: 'center',
    paddingHorizontal: uiSize(6),
    paddingVertical: uiSize(6),
    borderRadius: uiSize(14),
  },
  title: { fontSize: uiSize(14), fontWeight: '600', textAlign: 'center' },
  faded: { opacity: 0.45 },
});
