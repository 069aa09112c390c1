import { useEffect, useState } from 'react';
import { View } from 'react-native';
import type { SwipedViewProps } from './swiped-view';

/** An animated view takes long to make, and nearly all rows pass without being swiped. */
export function SwipedView({ offset, isMoving, style, ...view }: SwipedViewProps) {
  const [translateX, shift] = useState(0);
  useEffect(() => {
    if (!isMoving) return;
    const listener = offset.addListener(({ value }) => shift(value));
    return () => {
      offset.removeListener(listener);
      shift(0);
    };
  }, [offset, isMoving]);
  return <View {...view} style={[style, isMoving && { transform: [{ translateX }] }]} />;
}
