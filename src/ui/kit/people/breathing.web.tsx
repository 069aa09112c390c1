/*
 * Leaves the swing of opacity and scale to CSS keyframes built once from `breath`.
 */
import { StyleSheet, View, type ViewStyle } from 'react-native';
import { type BreathingProps, breath } from './breath';

/** Moved by the browser itself: an hour of talking costs the page nothing. */
export function Breathing({ isMoving, style, children }: BreathingProps) {
  // At rest the opacity is 0.55, just where the first keyframe begins, so the start shows no jump.
  return <View style={[style, { opacity: breath.opacity[0] }, isMoving && styles.moving]}>{children}</View>;
}

const [faint, strong] = breath.opacity;
const [small, large] = breath.scale;

/**
 * `alternate` plays every second run backwards: one whole breath takes 3600 ms.
 */
const styles = StyleSheet.create({
  moving: {
    animationKeyframes: {
      '0%': { opacity: faint, transform: `scale(${small})` },
      '100%': { opacity: strong, transform: `scale(${large})` },
    },
    animationDuration: `${breath.eachWayMs}ms`,
    animationDirection: 'alternate',
    animationIterationCount: 'infinite',
    animationTimingFunction: 'ease-in-out',
  } as ViewStyle,
});
