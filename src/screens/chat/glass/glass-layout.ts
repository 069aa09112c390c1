import { useState } from 'react';
import type { LayoutChangeEvent } from 'react-native';

/** The height of a bar, and what measures it. Parts of a pixel are no reason to draw the chat again. */
export function useBarHeight(): [height: number, onLayout: (event: LayoutChangeEvent) => void] {
  const [height, setHeight] = useState(0);
  const [onLayout] = useState(() => ({ nativeEvent: { layout } }: LayoutChangeEvent) => {
    setHeight(known => (Math.abs(known - layout.height) < 0.5 ? known : layout.height));
  });
  return [height, onLayout];
}
