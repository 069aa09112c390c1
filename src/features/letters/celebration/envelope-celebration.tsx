/*
 * Finds the joint letter that was opened last and throws confetti for it. The reference that
 * justOpened gives has the form that EnvelopeCelebration takes as its event; it claims the event
 * for its surface and, if granted, mounts Confetti for a limited time. Confetti needs no orders:
 * it starts its waves on mounting and stops them on leaving.
 */
import { useEffect, useState } from 'react';
import { AccessibilityInfo, Animated, StyleSheet, View } from 'react-native';
import { type CelebrationSurface, claimCelebration } from '@/model/letters/celebration-marks';
import { type SocialLetter, socialLetterRef } from '@/model/letters/social-letter';
import { uiSize } from '@/ui/kit/text/ui-scale';

/**
 * Has to outlast the flight: the third wave starts after 2 × 350 = 700 ms and ends at 2700 ms,
 * when its pieces are transparent again.
 */
const SHOWN_MS = 3200;
const WAVE_MS = 2000;
const BETWEEN_WAVES_MS = 350;
const WAVES = [0, 1, 2];
const PIECES_IN_WAVE = 16;
const PIECES = WAVES.flatMap(wave => Array.from({ length: PIECES_IN_WAVE }, (_, piece) => ({ wave, piece })));
const NEWS_MS = 20_000;

/** The letter whose opening is still news, by its reference. */
export function justOpened(letters: readonly SocialLetter[], now: number): string | undefined {
  // A letter without openedAt counts as opened at 0, long past the 20 seconds, so it drops out and
  // the sort can rely on openedAt.
  const opened = letters.filter(({ mode, openedAt = 0 }) => mode === 'together' && now - openedAt < NEWS_MS);
  const [latest] = opened.sort((one, other) => other.openedAt! - one.openedAt!);
  return latest && socialLetterRef(latest);
}

/** Confetti over what it stands in, once for each letter that two people have opened together. */
export function EnvelopeCelebration({ event, surface }: { event: string | undefined; surface: CelebrationSurface }) {
  const [celebrated, setCelebrated] = useState<string>();
  useEffect(() => {
    if (!event) return;
    let isWanted = true;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const celebrate = async () => {
      // Read before the claim, so that no further wait lies between a granted claim and the
      // confetti.
      const isStill = await AccessibilityInfo.isReduceMotionEnabled();
      // Whoever wants no motion has had theirs all the same.
      if (!isWanted || !(await claimCelebration(surface, event, () => isWanted)) || isStill) return;
      setCelebrated(event);
      timer = setTimeout(() => setCelebrated(undefined), SHOWN_MS);
    };
    // A failure costs nothing but the confetti, and must not surface as an unhandled rejection.
    celebrate().catch(() => {});
    return () => {
      isWanted = false;
      clearTimeout(timer);
    };
  }, [event, surface]);
  // After a change of event the cleared timer no longer resets `celebrated`, so it may still name
  // the former letter. The comparison keeps that from showing confetti for the new one.
  return event && celebrated === event ? <Confetti key={event} /> : null;
}

export function Confetti() {
  // One value drives all the pieces of a wave. The state initializer makes them once, so a new
  // render doesn't throw a flight back to its start.
  const [ways] = useState(() => WAVES.map(() => new Animated.Value(0)));
  useEffect(() => {
    const fly = (way: Animated.Value) =>
      Animated.timing(way, { toValue: 1, duration: WAVE_MS, useNativeDriver: true, isInteraction: false });
    const flight = Animated.stagger(BETWEEN_WAVES_MS, ways.map(fly));
    flight.start();
    return () => flight.stop();
  }, [ways]);
  return (
    <View style={styles.room} aria-hidden importantForAccessibility="no-hide-descendants">
      {PIECES.map(({ wave, piece }) => (
        <Animated.View key={`${wave} ${piece}`} style={[styles.piece, pieceStyle(ways[wave]!, wave, piece)]} />
      ))}
    </View>
  );
}

function pieceStyle(way: Animated.Value, wave: number, piece: number) {
  // The pieces of a wave share a full turn: piece 4 of 16 gets a quarter of it, which points down,
  // as y grows downwards.
  const direction = (2 * Math.PI * piece) / PIECES_IN_WAVE;
  // Gives three rings: pieces 0, 1 and 2 fly 75, 91 and 107 units before scaling, and piece 3 is
  // back at 75.
  const distance = uiSize(75) + (piece % 3) * uiSize(16);
  const move = (length: number) => way.interpolate({ inputRange: [0, 1], outputRange: [0, length] });
  return {
    backgroundColor: `hsl(${38 + 19 * piece + 25 * wave}, 78%, 65%)`,
    opacity: way.interpolate({ inputRange: [0, 0.12, 0.65, 1], outputRange: [0, 1, 1, 0] }),
    transform: [
      { translateX: move(Math.cos(direction) * distance) },
      { translateY: move(Math.sin(direction) * distance + uiSize(40)) },
      { rotate: `${22 * piece}deg` },
    ],
  };
}

const styles = StyleSheet.create({
  room: {
    position: 'absolute',
    inset: 0,
    zIndex: 10,
    alignItems: 'center',
    justifyContent: 'center',
    pointerEvents: 'none',
  },
  piece: { position: 'absolute', width: uiSize(5), height: uiSize(8), borderRadius: uiSize(3) },
});
