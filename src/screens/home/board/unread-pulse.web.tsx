import { StyleSheet, View, type ViewStyle } from 'react-native';
import { useAppVisible } from '@/ui/kit/windows/chat-cover';
import { useReducedMotion } from '@/ui/theme/reduced-motion';
import { pulse, pulseStyles } from './pulse';

/** Moved by the browser itself: many of them cost the page nothing. */
export function UnreadPulse() {
  const isStill = useReducedMotion();
  const isMoving = useAppVisible() && !isStill;
  return <View style={[pulseStyles.paper, { opacity: pulse.still }, isMoving && styles.moving]} />;
}

const { restMs, fadeMs, faint, strong } = pulse;
const length = restMs + 2 * fadeMs;
const percent = (time: number) => `${(100 * time) / length}%`;

const styles = StyleSheet.create({
  moving: {
    animationKeyframes: {
      '0%': { opacity: faint },
      [percent(restMs)]: { opacity: faint },
      [percent(restMs + fadeMs)]: { opacity: strong },
      '100%': { opacity: faint },
    },
    animationDuration: `${length}ms`,
    animationIterationCount: 'infinite',
    animationTimingFunction: 'ease-in-out',
  } as ViewStyle,
});
