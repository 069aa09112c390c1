/*
 * Fades a view by animating its opacity towards the value that `isFaded` asks for, over the time
 * set in `fade`.
 */
import { useEffect, useState } from 'react';
import { Animated, type ViewProps } from 'react-native';
import { fade } from './fade';

export type FadingProps = ViewProps & { isFaded: boolean };

/** Opaque, and nearly transparent while it `isFaded`. */
export function Fading({ isFaded, style, ...view }: FadingProps) {
  const [opacity] = useState(() => new Animated.Value(1));
  useEffect(() => {
    const change = Animated.timing(opacity, {
      toValue: isFaded ? fade.opacity : 1,
      duration: fade.ms,
      useNativeDriver: true,
    });
    change.start();
    // A change halfway stops the old animation first; the next starts from the opacity reached.
    return () => change.stop();
  }, [opacity, isFaded]);
  return <Animated.View {...view} style={[style, { opacity }]} />;
}
