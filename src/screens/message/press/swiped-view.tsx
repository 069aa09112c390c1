import { type ReactNode, type Ref, useState } from 'react';
import { Animated, type GestureResponderHandlers, type StyleProp, type View, type ViewStyle } from 'react-native';

/** What moves a row, and how far it is moved. */
export type Swipe = { handlers: GestureResponderHandlers; offset: Animated.Value };

export type SwipedViewProps = {
  ref?: Ref<View> | undefined;
  children?: ReactNode;
  /** Makes the gesture; `setMoving` hears when the row leaves its place, and when it is back. */
  begin: (setMoving: (isMoving: boolean) => void) => Swipe;
  style: StyleProp<ViewStyle>;
};

/** A view that follows a finger to the side. */
export function SwipedView({ begin, style, ...view }: SwipedViewProps) {
  const [isMoving, setMoving] = useState(false);
  const [{ handlers, offset }] = useState(() => begin(setMoving));
  // At rest it isn't shifted: hundreds of shifted rows would be slow to scroll.
  return (
    <Animated.View
      collapsable={false}
      {...view}
      {...handlers}
      style={[style, isMoving && { transform: [{ translateX: offset }] }]}
    />
  );
}
