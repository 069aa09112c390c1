/*
 * Pulses a ring through CSS keyframes while it is unseen, the app is visible and motion is not
 * reduced. The outer view then gives up its border, and an inner `MovingRing` draws the ring
 * instead.
 */
import { useState } from 'react';
import { StyleSheet, View, type ViewStyle } from 'react-native';
import { useReducedMotion } from '../../theme/reduced-motion';
import { useAppVisible } from '../windows/chat-cover';
import { type RingProps, ringPulse, ringStyle } from './ring-look';

/** Moved by the browser itself: many of them cost the page nothing. */
export function StoryRing({ unseen, size }: RingProps) {
  const isStill = useReducedMotion();
  const isMoving = useAppVisible() && unseen && !isStill;
  return (
    <View
      aria-hidden
      testID={unseen ? 'unseen-story-ring' : 'seen-story-ring'}
      style={[ringStyle(unseen, size), isMoving && styles.unframed]}
    >
      {isMoving && <MovingRing size={size} />}
    </View>
  );
}

/**
 * The delay is kept in state so that a new render doesn't shift the phase. At 10000 ms on the
 * page's clock, 10000 % 3800 gives -2400ms: the ring joins 2400 ms into the round.
 */
function MovingRing({ size }: { size: number }) {
  // All rings come and go together, whenever each was drawn first.
  const [animationDelay] = useState(() => `${-Math.round(performance.now() % length)}ms`);
  return <View style={[ringStyle(true, size), styles.moving, { animationDelay } as ViewStyle]} />;
}

const { restMs, fadeMs, faint } = ringPulse;
const length = restMs + 2 * fadeMs;
/**
 * The fade begins at 2500 / 3800 ≈ 65.8% and is faintest at about 82.9%.
 */
const percent = (time: number) => `${(100 * time) / length}%`;

const styles = StyleSheet.create({
  unframed: { borderWidth: 0 },
  moving: {
    inset: 0,
    animationKeyframes: {
      '0%': { opacity: 1 },
      [percent(restMs)]: { opacity: 1 },
      [percent(restMs + fadeMs)]: { opacity: faint },
      '100%': { opacity: 1 },
    },
    animationDuration: `${length}ms`,
    animationIterationCount: 'infinite',
    animationTimingFunction: 'ease-in-out',
  } as ViewStyle,
});
