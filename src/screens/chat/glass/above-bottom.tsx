import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { usePart } from '@/basics/use-part';
import type { ChatGlass } from './use-scroll-glass';

type AboveBottomProps = {
  glass: ChatGlass;
  /** The height of what lies at the bottom. */
  bottom: number;
  /** That stays as it is while the timeline is scrolled. */
  isHeld: boolean;
  children: ReactNode;
};

/** Shows the timeline behind the bottom of the chat only while that gives way to it. The timeline keeps its size. */
export function AboveBottom({ glass, bottom, isHeld, children }: AboveBottomProps) {
  const isGivingWay = usePart(glass, state => state.isBottomHidden) && !isHeld;
  const hidden = isGivingWay ? 0 : bottom;
  return (
    <View style={[styles.shown, { bottom: hidden }]}>
      <View style={[styles.whole, { bottom: -hidden }]}>{children}</View>
    </View>
  );
}

const styles = StyleSheet.create({
  shown: {
    position: 'absolute',
    top: 0,
    left: 0,
    right: 0,
    overflow: 'hidden',
    // What is only hidden, a browser still scrolls when it looks for a word on the page, and nothing scrolls it back.
    ...({ overflowX: 'clip', overflowY: 'clip' } as object),
  },
  whole: { position: 'absolute', top: 0, left: 0, right: 0 },
});
