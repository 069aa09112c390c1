import type { Ref } from 'react';
import { Animated, type View, type ViewProps } from 'react-native';

export type SwipedViewProps = ViewProps & { ref?: Ref<View> | undefined; offset: Animated.Value; isMoving: boolean };

/** Stands `offset` to the side while it is being moved. */
export function SwipedView({ offset, isMoving, style, ...view }: SwipedViewProps) {
  // At rest it carries none: hundreds of shifted rows would be slow to scroll.
  return <Animated.View {...view} style={[style, isMoving && { transform: [{ translateX: offset }] }]} />;
}
