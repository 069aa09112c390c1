import { useEffect, useState } from 'react';
import { Animated, Easing } from 'react-native';
import { useAppVisible } from '@/ui/kit/windows/chat-cover';
import { useReducedMotion } from '@/ui/theme/reduced-motion';
import { pulse, pulseStyles } from './pulse';

/** A grey that comes and goes behind the envelope of unread messages. */
export function UnreadPulse() {
  const isStill = useReducedMotion();
  const isMoving = useAppVisible() && !isStill;
  const [opacity] = useState(() => new Animated.Value(pulse.still));
  useEffect(() => {
    if (!isMoving) {
      opacity.setValue(pulse.still);
      return;
    }
    opacity.setValue(pulse.faint);
    const fade = (toValue: number) =>
      Animated.timing(opacity, {
        toValue,
        duration: pulse.fadeMs,
        easing: Easing.inOut(Easing.ease),
        useNativeDriver: true,
        isInteraction: false,
      });
    const loop = Animated.loop(
      Animated.sequence([Animated.delay(pulse.restMs), fade(pulse.strong), fade(pulse.faint)]),
    );
    loop.start();
    return () => loop.stop();
  }, [opacity, isMoving]);
  return <Animated.View style={[pulseStyles.paper, { opacity }]} />;
}
