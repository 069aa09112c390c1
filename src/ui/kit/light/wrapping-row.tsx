import type { ReactNode } from 'react';
import { type StyleProp, StyleSheet, type ViewStyle } from 'react-native';
import { sharedStyle } from '@/ui/theme/shared-style';
import { PlainView } from './plain-view';

export type WrappingRowProps = {
  /** Between what stands side by side. */
  gap: number;
  style?: StyleProp<ViewStyle>;
  /** Each keeps as much off the line below, by its own `marginBottom`. */
  children: ReactNode;
};

/**
 * A row that goes on in further lines, and may be what gives a bubble its width. React Native can find it a hair narrower then
 * than what stands in it, and puts the last thing below, over the next message. Here that is an empty one.
 */
export function WrappingRow({ gap, style, children }: WrappingRowProps) {
  return (
    <PlainView
      style={[
        sharedStyle({ flexDirection: 'row', flexWrap: 'wrap', columnGap: gap, marginBottom: -gap } as const),
        style,
      ]}
    >
      {children}
      <PlainView style={[styles.end, { marginLeft: -gap }]} />
    </PlainView>
  );
}

const styles = StyleSheet.create({
  // More than a hair, less than a pixel.
  end: { width: 0.01 },
});
