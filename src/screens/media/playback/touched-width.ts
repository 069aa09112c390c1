import { useRef } from 'react';
import type { GestureResponderEvent, ViewProps } from 'react-native';

/** How wide a view is when it is touched. */
export function useTouchedWidth(): [measuring: ViewProps, widthOf: (touch: GestureResponderEvent) => number] {
  const width = useRef(0);
  const measuring: ViewProps = {
    onLayout({ nativeEvent }) {
      width.current = nativeEvent.layout.width;
    },
  };
  return [measuring, () => width.current];
}
