/*
 * Lets a band of light sweep over a letter from time to time. The hook keeps the clock and one
 * value that runs from 0 to 1; its caller hands that value to EnvelopeGlint, which turns it into
 * the place and the opacity of a slanted gradient. At both ends of the run the band is
 * transparent, so nothing shows between two sweeps. With reduced motion no sweep is started.
 */
import { useEffect, useId, useRef, useState } from 'react';
import { Animated, Easing, StyleSheet, View } from 'react-native';
import { Defs, LinearGradient, Rect, Stop, Svg } from 'react-native-svg';
import { useReducedMotion } from '@/ui/theme/reduced-motion';

const FIRST_MS = 500;
const PAUSE_MS = 60_000;
const GLINT_MS = 1150;
const BAND = 56;

/** Draws the eye to a letter now and then, for as long as it `isShown`. Hiding it for a while brings no more glints. */
export function useEnvelopeGlint(isShown: boolean): Animated.Value {
  const isStill = useReducedMotion();
  const [progress] = useState(() => new Animated.Value(0));
  const due = useRef(0);
  useEffect(() => {
    // Set once and kept in a ref, so that the due time outlives hiding. A letter hidden 20 seconds
    // after a glint began and shown 10 seconds later waits for the remaining 30, not for FIRST_MS
    // again.
    due.current ||= Date.now() + FIRST_MS;
    if (!isShown || isStill) return;
    let timer: ReturnType<typeof setTimeout>;
    const wait = () => {
      // A glint that fell due while hidden would give a negative delay. It becomes 0, so one glint
      // comes at once, however many pauses went by.
      timer = setTimeout(shine, Math.max(0, due.current - Date.now()));
    };
    const shine = () => {
      // Counted from the start of the sweep, so the pause includes the 1150 ms that it takes.
      due.current = Date.now() + PAUSE_MS;
      progress.setValue(0);
      Animated.timing(progress, {
        toValue: 1,
        duration: GLINT_MS,
        easing: Easing.inOut(Easing.cubic),
        useNativeDriver: true,
        isInteraction: false,
      }).start();
      wait();
    };
    wait();
    return () => {
      clearTimeout(timer);
      progress.stopAnimation();
      // Stopping alone would freeze the band halfway across, in plain sight.
      progress.setValue(0);
    };
  }, [isShown, isStill, progress]);
  return progress;
}

/** A sheen that wanders over its parent. */
export function EnvelopeGlint({ progress }: { progress: Animated.Value }) {
  const [width, setWidth] = useState(0);
  // The fill finds its gradient by this id, so each glint needs its own. Characters that could
  // upset the url(#…) reference are taken out.
  const id = `glint${useId().replace(/\W/g, '')}`;
  // Both ends lie outside the parent: at a width of 290 the band goes from -112 to 346.
  const move = progress.interpolate({ inputRange: [0, 1], outputRange: [-2 * BAND, width + BAND] });
  const opacity = progress.interpolate({ inputRange: [0, 0.08, 0.9, 1], outputRange: [0, 0.9, 0.9, 0] });
  return (
    <View
      aria-hidden
      importantForAccessibility="no-hide-descendants"
      onLayout={({ nativeEvent }) => setWidth(Math.round(nativeEvent.layout.width))}
      style={styles.room}
    >
      <Animated.View style={[styles.band, { opacity, transform: [{ translateX: move }, { skewX: '-18deg' }] }]}>
        <Svg width="100%" height="100%">
          <Defs>
            <LinearGradient id={id} x1="0%" y1="0%" x2="100%" y2="0%">
              <Stop offset={0} stopColor="#fff6cf" stopOpacity={0} />
              <Stop offset={0.42} stopColor="#fff6cf" stopOpacity={0.35} />
              <Stop offset={0.53} stopColor="#ffffff" stopOpacity={0.9} />
              <Stop offset={0.64} stopColor="#fff6cf" stopOpacity={0.35} />
              <Stop offset={1} stopColor="#fff6cf" stopOpacity={0} />
            </LinearGradient>
          </Defs>
          <Rect width="100%" height="100%" fill={`url(#${id})`} />
        </Svg>
      </Animated.View>
    </View>
  );
}

const styles = StyleSheet.create({
  room: { ...StyleSheet.absoluteFill, overflow: 'hidden', pointerEvents: 'none' },
  band: { position: 'absolute', top: -10, bottom: -10, left: 0, width: BAND },
});
