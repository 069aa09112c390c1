import { useMemo, useRef, useState } from 'react';
import { Animated, Easing } from 'react-native';
import { resultWithin } from '@/basics/settles-within';
import { useReducedMotion } from '@/ui/theme/reduced-motion';
import type { Box, PictureSpot } from './picture-spots';

const OPENING_MS = 230;
const LEAVING_MS = 190;
/** A row that has gone never answers. */
const LONGEST_MEASURE_MS = 60;
/** Without a spot the picture comes from a little further away. */
const NOWHERE = { x: 0, y: 0, scale: 0.92 };

export type ViewerMotion = ReturnType<typeof useViewerMotion>;

/** Lets a picture grow out of its place in the chat, follow the finger that pulls it away, and go back there. */
export function useViewerMotion() {
  const isStill = useReducedMotion();
  /** From 0, in the chat, to 1. */
  const presence = useRef(new Animated.Value(0)).current;
  const pull = useRef(new Animated.Value(0)).current;
  const [from, setFrom] = useState(NOWHERE);
  const hasBegun = useRef(false);
  const [isLeaving, setLeaving] = useState(false);

  const run = (toValue: 0 | 1, done?: () => void) =>
    Animated.timing(presence, {
      toValue,
      duration: toValue ? OPENING_MS : LEAVING_MS,
      easing: Easing.out(Easing.cubic),
      useNativeDriver: true,
    }).start(done);

  const place = async (spot: PictureSpot | undefined, stage: Box, ratio: number | undefined) => {
    const box = spot && (await resultWithin(spot(), LONGEST_MEASURE_MS));
    setFrom(box?.width && box.height ? startOf(box, stage, ratio ?? box.width / box.height) : NOWHERE);
  };

  return {
    pull,
    isLeaving,
    ...useMemo(() => partsOf(presence, pull, from), [presence, pull, from]),
    async arrive(spot: PictureSpot | undefined, stage: Box, ratio: number | undefined) {
      if (hasBegun.current) return;
      hasBegun.current = true;
      if (isStill) return presence.setValue(1);
      await place(spot, stage, ratio);
      run(1);
    },
    async leave(spot: PictureSpot | undefined, stage: Box | undefined, ratio: number | undefined, done: () => void) {
      if (isStill || !stage) return done();
      setLeaving(true);
      await place(spot, stage, ratio);
      run(0, done);
    },
    /** The finger let go of the picture, and it stays. */
    release() {
      Animated.spring(pull, { toValue: 0, bounciness: 4, useNativeDriver: true }).start();
    },
  };
}

/** How the picture on the stage is moved to cover the box. */
function startOf(box: Box, stage: Box, ratio: number): { x: number; y: number; scale: number } {
  const width = Math.min(stage.width, stage.height * ratio);
  return {
    x: box.x + box.width / 2 - stage.x - stage.width / 2,
    y: box.y + box.height / 2 - stage.y - stage.height / 2,
    scale: Math.max(box.width / width, (box.height * ratio) / width),
  };
}

/** What is seen of it: values for styles. */
function partsOf(presence: Animated.Value, pull: Animated.Value, from: typeof NOWHERE) {
  const pulled = Animated.multiply(pull, presence);
  const fromChat = (start: number, end: number) =>
    presence.interpolate({ inputRange: [0, 1], outputRange: [start, end] });
  const fade = (most: number, least: number) =>
    Animated.multiply(
      presence,
      pulled.interpolate({ inputRange: [0, most], outputRange: [1, least], extrapolate: 'clamp' }),
    );
  const shrink = pulled.interpolate({ inputRange: [0, 800], outputRange: [1, 0.7], extrapolate: 'clamp' });
  return {
    backdropOpacity: fade(400, 0.2),
    barsOpacity: fade(60, 0),
    /** Of the picture, as is `transform`. */
    opacity: presence.interpolate({ inputRange: [0, 0.15, 1], outputRange: [0, 1, 1] }),
    transform: [
      { translateX: fromChat(from.x, 0) },
      { translateY: Animated.add(fromChat(from.y, 0), pulled) },
      { scale: Animated.multiply(fromChat(from.scale, 1), shrink) },
    ],
  };
}
