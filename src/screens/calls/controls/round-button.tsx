import { type StyleProp, StyleSheet, type ViewStyle } from 'react-native';
import type { IconName } from '@/ui/kit/icons/icon';
import { IconButton } from '@/ui/kit/icons/icon-button';
import { callColors } from '../call-look';

/** `label` is translated. */
type Named = { label: string; onPress: () => void };

type RoundButtonProps = Named & { icon: IconName; size?: number; style?: StyleProp<ViewStyle> };

/** A small button above the picture of a call. */
export function RoundButton({ icon, label, size = 22, style, onPress }: RoundButtonProps) {
  return (
    <IconButton
      icon={icon}
      size={size}
      color={callColors.ink}
      label={label}
      onPress={onPress}
      style={[styles.button, style]}
    />
  );
}

/** Makes a call small, so that the rest of the app can be used. */
export function MinimizeButton(props: Named) {
  return <RoundButton {...props} icon="chevron" size={24} style={styles.down} />;
}

const styles = StyleSheet.create({
  button: { borderRadius: 22, backgroundColor: callColors.veil },
  down: { transform: [{ rotate: '90deg' }] },
});
