import { useEffect, useState } from 'react';
import { Animated, type EasingFunction } from 'react-native';

/** From 0 to 1 and back, again and again, in `duration` milliseconds each way; `rest` while nothing is to move. */
export function useSwing(isMoving: boolean, duration: number, easing: EasingFunction, rest = 0): Animated.Value {
  const [way] = useState(() => new Animated.Value(rest));
  useEffect(() => {
    way.setValue(isMoving ? 0 : rest);
    if (!isMoving) return;
    const go = (toValue: number) =>
      Animated.timing(way, { toValue, duration, easing, useNativeDriver: true, isInteraction: false });
    const loop = Animated.loop(Animated.sequence([go(1), go(0)]));
    loop.start();
    return () => loop.stop();
  }, [way, isMoving, duration, easing, rest]);
  return way;
}
