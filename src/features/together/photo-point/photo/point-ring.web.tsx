/*
 * Draws the ring around a point with CSS keyframes, from the same shared numbers for size, opacity
 * and period, so no script runs per frame.
 */
import { StyleSheet, View, type ViewStyle } from 'react-native';
import { type PointRingProps, ring, ringStyle } from './ring';

/** Moved by the browser itself, also while a finger keeps the page busy. */
export function PointRing({ color, isMoving }: PointRingProps) {
  return <View testID="photo-point-pulse" style={[ringStyle(color), isMoving ? styles.moving : styles.still]} />;
}

/**
 * Keyframes take the transform as CSS text. Index 0 is the start, 1 the end.
 */
const step = (at: 0 | 1) => ({ opacity: ring.opacity[at], transform: `scale(${ring.scale[at]})` });

/**
 * `still` equals the first keyframe, so a ring at rest looks like one about to start.
 */
const styles = StyleSheet.create({
  still: { opacity: ring.opacity[0], transform: [{ scale: ring.scale[0] }] },
  moving: {
    animationKeyframes: { '0%': step(0), '100%': step(1) },
    animationDuration: `${ring.periodMs}ms`,
    animationIterationCount: 'infinite',
    animationTimingFunction: 'linear',
  } as ViewStyle,
});
