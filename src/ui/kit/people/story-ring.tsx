/*
 * Pulses the opacity of rings with unseen statuses while the app is visible and motion is not
 * reduced. The moving rings share one animated value and are counted: the first to join starts the
 * loop, the last to leave stops it.
 */
import { useEffect } from 'react';
import { Animated, Easing } from 'react-native';
import { useReducedMotion } from '../../theme/reduced-motion';
import { useAppVisible } from '../windows/chat-cover';
import { type RingProps, ringPulse, ringStyle } from './ring-look';

/** One for all rings: they come and go together. */
const opacity = new Animated.Value(1);
let rings = 0;
let loop: Animated.CompositeAnimation | undefined;

function joinPulse(): () => void {
  if (rings++ === 0) {
    const fade = (toValue: number) =>
      Animated.timing(opacity, {
        toValue,
        duration: ringPulse.fadeMs,
        easing: Easing.inOut(Easing.ease),
        useNativeDriver: true,
        isInteraction: false,
      });
    // One round takes 2500 + 650 + 650 = 3800 ms.
    loop = Animated.loop(Animated.sequence([Animated.delay(ringPulse.restMs), fade(ringPulse.faint), fade(1)]));
    loop.start();
  }
  // Serves as the effect's cleanup. Without the reset to 1, unseen rings that stand still could
  // stay half faded.
  return () => {
    if (--rings > 0) return;
    loop?.stop();
    opacity.setValue(1);
  };
}

/** Around the picture of whoever has statuses. It breathes while some of them weren't seen. */
export function StoryRing({ unseen, size }: RingProps) {
  const isStill = useReducedMotion();
  const isMoving = useAppVisible() && unseen && !isStill;
  useEffect(() => (isMoving ? joinPulse() : undefined), [isMoving]);
  return (
    <Animated.View
      aria-hidden
      testID={unseen ? 'unseen-story-ring' : 'seen-story-ring'}
      style={[ringStyle(unseen, size), unseen && { opacity }]}
    />
  );
}
