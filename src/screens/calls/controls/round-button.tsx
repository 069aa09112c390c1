import { Pressable, type StyleProp, StyleSheet, type ViewStyle } from 'react-native';
import { Icon, type IconName } from '@/ui/kit/icons/icon';
import { callColors } from '../call-look';

/** `label` is translated. */
type Named = { label: string; onPress: () => void };

type RoundButtonProps = Named & { icon: IconName; size?: number; style?: StyleProp<ViewStyle> };

/** A small button above the picture of a call. */
export function RoundButton({ icon, label, size = 22, style, onPress }: RoundButtonProps) {
  return (
    <Pressable accessibilityRole="button" accessibilityLabel={label} onPress={onPress} style={[styles.button, style]}>
      <Icon name={icon} size={size} color={callColors.ink} />
    </Pressable>
  );
}

/** Makes a call small, so that the rest of the app can be used. */
export function MinimizeButton(props: Named) {
  return <RoundButton {...props} icon="chevron" size={24} style={styles.down} />;
}

const styles = StyleSheet.create({
  button: {
    width: 44,
    height: 44,
    borderRadius: 22,
    alignItems: 'center',
    justifyContent: 'center',
    backgroundColor: callColors.veil,
  },
  down: { transform: [{ rotate: '90deg' }] },
});
