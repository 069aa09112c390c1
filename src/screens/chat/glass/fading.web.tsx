import { StyleSheet, View, type ViewStyle } from 'react-native';
import { fade } from './fade';
import type { FadingProps } from './fading';

/** The browser itself fades it, beside all that the page has to do for the rows that come. */
export function Fading({ isFaded, style, ...view }: FadingProps) {
  return <View {...view} style={[style, styles.fading, isFaded && styles.faded]} />;
}

const styles = StyleSheet.create({
  fading: { opacity: 1, transitionProperty: 'opacity', transitionDuration: `${fade.ms}ms` } as ViewStyle,
  faded: { opacity: fade.opacity },
});
