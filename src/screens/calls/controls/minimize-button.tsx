import { Pressable, StyleSheet } from 'react-native';
import { Icon } from '@/ui/kit/icons/icon';
import { callColors } from '../call-look';

/** Makes a call small, so that the rest of the app can be used. `label` is translated. */
export function MinimizeButton({ label, onPress }: { label: string; onPress: () => void }) {
  return (
    <Pressable accessibilityRole="button" accessibilityLabel={label} onPress={onPress} style={styles.button}>
      <Icon name="chevron" size={24} color={callColors.ink} />
    </Pressable>
  );
}

const styles = StyleSheet.create({
  button: {
    width: 44,
    height: 44,
    borderRadius: 22,
    alignItems: 'center',
    justifyContent: 'center',
    backgroundColor: callColors.veil,
    transform: [{ rotate: '90deg' }],
  },
});
