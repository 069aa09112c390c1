/*
 * Draws the ring around a point and, while `isMoving`, repeats its change of size and opacity from
 * one animated value running from 0 to 1.
 */
import { useEffect, useState } from 'react';
import { Animated, Easing } from 'react-native';
import { type PointRingProps, ring, ringStyle } from './ring';

export function PointRing({ color, isMoving }: PointRingProps) {
  const [way] = useState(() => new Animated.Value(0));
  useEffect(() => {
    if (!isMoving) return;
    // The native driver runs it apart from JavaScript, so busy code doesn't make it stutter.
    const out = { toValue: 1, duration: ring.periodMs, easing: Easing.linear, useNativeDriver: true };
    const loop = Animated.loop(Animated.timing(way, { ...out, isInteraction: false }));
    loop.start();
    return () => {
      // Stopping leaves the value where it was; the reset brings back the ring's first state.
      loop.stop();
      way.setValue(0);
    };
  }, [way, isMoving]);
  const between = (range: readonly [number, number]) =>
    way.interpolate({ inputRange: [0, 1], outputRange: [...range] });
  const motion = { opacity: between(ring.opacity), transform: [{ scale: between(ring.scale) }] };
  return <Animated.View testID="photo-point-pulse" style={[ringStyle(color), motion]} />;
}
