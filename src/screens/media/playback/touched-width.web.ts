import type { GestureResponderEvent, ViewProps } from 'react-native';

/** A browser tells it at once. To measure each view that comes on screen would hold up the list. */
export function useTouchedWidth(): [measuring: ViewProps, widthOf: (touch: GestureResponderEvent) => number] {
  return [{}, ({ currentTarget }) => (currentTarget as unknown as HTMLElement).offsetWidth];
}
