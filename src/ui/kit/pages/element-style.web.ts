import type { CSSProperties } from 'react';
import { type StyleProp, StyleSheet, type TextStyle, type ViewStyle } from 'react-native';

type Resolve = (style: StyleProp<ViewStyle | TextStyle>) => [className: string, style?: CSSProperties | null];

/** What an element of the browser's own needs for a style. There the style sheet itself can be called. */
export function elementStyle(style: StyleProp<ViewStyle | TextStyle>) {
  const [className, inline] = (StyleSheet as unknown as Resolve)(style);
  return { className, style: inline ?? undefined };
}
