import type { ComponentType, ReactNode, Ref } from 'react';
import { Pressable, type PressableProps, type StyleProp, type View, type ViewStyle } from 'react-native';

export type PlainPressProps = Omit<PressableProps, 'style' | 'children'> & {
  style?: StyleProp<ViewStyle>;
  children?: ReactNode;
  ref?: Ref<View> | undefined;
};

/** A `Pressable` that looks the same whatever a finger does to it. For rows, of which many are drawn quickly. */
export const PlainPress: ComponentType<PlainPressProps> = Pressable;
