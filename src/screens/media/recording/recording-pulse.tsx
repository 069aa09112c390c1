/*
 * Draws a ring and a disc that swell and fade behind a button while `active` holds and the app is
 * visible. Both layers read one animated value that runs from 0 to 1 and back, so they stay in
 * step. Taking `Halo` off the screen also ends its loop.
 */
import { useEffect, useState } from 'react';
import { Animated, StyleSheet, View } from 'react-native';
import { chatUiSize } from '@/ui/kit/text/chat-scale';
import { useAppVisible } from '@/ui/kit/windows/chat-cover';
import { useReducedMotion } from '@/ui/theme/reduced-motion';
import { colors } from '@/ui/theme/themed-styles';

const HALF_BEAT_MS = 680;
const BUTTON = 44;
const RING = 100;
const DISC = 80;

/** The halo behind the button that records. */
export function RecordingPulse({ active }: { active: boolean }) {
  const isAppVisible = useAppVisible();
  return active && isAppVisible && <Halo />;
}

function Halo() {
  const isStill = useReducedMotion();
  const [beat] = useState(() => new Animated.Value(0));
  useEffect(() => {
    // The value stays at 0, so the halo is still drawn, at its smallest and most opaque.
    if (isStill) return;
    const toward = (toValue: number) =>
      Animated.timing(beat, { toValue, duration: HALF_BEAT_MS, useNativeDriver: true, isInteraction: false });
    // The sequence ends at 0, where it began, so no reset is needed between beats. One beat takes
    // 2 × 680 = 1360 ms.
    const loop = Animated.loop(Animated.sequence([toward(1), toward(0)]), { resetBeforeIteration: false });
    loop.start();
    return () => {
      loop.stop();
      beat.setValue(0);
    };
  }, [beat, isStill]);
  const between = (from: number, to: number) => beat.interpolate({ inputRange: [0, 1], outputRange: [from, to] });
  return (
    <View aria-hidden style={styles.halo}>
      <Animated.View
        style={[
          styles.ring,
          { borderColor: colors.blue, opacity: between(0.44, 0.16), transform: [{ scale: between(0.88, 1.06) }] },
        ]}
      />
      <Animated.View
        style={[
          styles.disc,
          { backgroundColor: colors.blue, opacity: between(0.12, 0.05), transform: [{ scale: between(0.9, 1.08) }] },
        ]}
      />
    </View>
  );
}

/**
 * Offsets may be negative: a ring of 100 in a button of 44 starts at -28 and stands out by 28 on
 * each side.
 */
const centred = (size: number, within: number) => ({
  position: 'absolute' as const,
  left: chatUiSize((within - size) / 2),
  top: chatUiSize((within - size) / 2),
  width: chatUiSize(size),
  height: chatUiSize(size),
  borderRadius: chatUiSize(size / 2),
});

const styles = StyleSheet.create({
  halo: { ...centred(RING, BUTTON), pointerEvents: 'none' },
  ring: { ...centred(RING, RING), borderWidth: chatUiSize(2) },
  disc: centred(DISC, RING),
});
