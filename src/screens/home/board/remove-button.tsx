import { Pressable, type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';

type RemoveButtonProps = { label: string; disabled: boolean; onPress: () => void; style?: StyleProp<ViewStyle> };

/** The red “−” by which a contact leaves a section that is being arranged. */
export function RemoveButton({ label, disabled, onPress, style }: RemoveButtonProps) {
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={label}
      disabled={disabled}
      onPress={onPress}
      style={[styles.button, style]}
    >
      <View style={styles.circle}>
        <SectionText aria-hidden matchIos style={styles.sign}>
          −
        </SectionText>
      </View>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  button: { width: uiSize(44), height: uiSize(44), alignItems: 'center', justifyContent: 'center' },
  circle: {
    width: uiSize(26),
    height: uiSize(26),
    borderRadius: uiSize(13),
    alignItems: 'center',
    justifyContent: 'center',
    backgroundColor: '#d93e4b',
  },
  sign: { fontSize: uiSize(20), lineHeight: uiSize(24), fontWeight: '700', color: '#ffffff' },
});
