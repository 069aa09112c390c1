import { useState } from 'react';
import type { LayoutChangeEvent } from 'react-native';

/** As they were last: another chat opens with its messages where they stay. */
const latest = { top: 0, bottom: 0 };

/** The height of a bar, and what measures it. Parts of a pixel are no reason to draw the chat again. */
export function useBarHeight(bar: keyof typeof latest): [height: number, onLayout: (event: LayoutChangeEvent) => void] {
  const [height, setHeight] = useState(latest[bar]);
  const [onLayout] = useState(() => ({ nativeEvent: { layout } }: LayoutChangeEvent) => {
    latest[bar] = layout.height;
    setHeight(known => (Math.abs(known - layout.height) < 0.5 ? known : layout.height));
  });
  return [height, onLayout];
}
