import { Pressable, type PressableProps, type StyleProp, type ViewStyle } from 'react-native';

export type PlainPressProps = Omit<PressableProps, 'style' | 'children'> & {
  style?: StyleProp<ViewStyle>;
  children?: React.ReactNode;
};

/** A `Pressable` that looks the same whatever a finger does to it. For rows, of which many are drawn quickly. */
export const PlainPress: React.ComponentType<PlainPressProps> = Pressable;
