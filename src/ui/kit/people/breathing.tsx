/*
 * Drives opacity and scale from one swinging value between 0 and 1, so the two stay in step.
 */
import { Animated, Easing } from 'react-native';
import { useSwing } from '../../theme/use-swing';
import { type BreathingProps, breath } from './breath';

const easing = Easing.inOut(Easing.sin);

/** Grows and brightens a little, and back, again and again. */
export function Breathing({ isMoving, style, children }: BreathingProps) {
  const swing = useSwing(isMoving, breath.eachWayMs, easing);
  // The spread turns the readonly tuple of `breath` into the mutable array that `interpolate`
  // accepts.
  const opacity = swing.interpolate({ inputRange: [0, 1], outputRange: [...breath.opacity] });
  const scale = swing.interpolate({ inputRange: [0, 1], outputRange: [...breath.scale] });
  return <Animated.View style={[style, { opacity, transform: [{ scale }] }]}>{children}</Animated.View>;
}
