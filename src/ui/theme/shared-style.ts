import { type ImageStyle, StyleSheet, type TextStyle, type ViewStyle } from 'react-native';

const known = new Map<string, ViewStyle | TextStyle | ImageStyle>();

/**
 * The same object for all styles that say the same. For rows, of which many are drawn quickly: a browser takes much longer
 * over a style that it doesn't know. There must be few of them, for they are never forgotten.
 */
export function sharedStyle<Style extends ViewStyle | TextStyle>(style: Style): Style {
  const key = JSON.stringify(style);
  const shared = known.get(key) ?? StyleSheet.create({ style }).style;
  known.set(key, shared);
  return shared as Style;
}
