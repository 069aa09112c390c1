import { createContext, type ReactNode, useContext, useEffect, useLayoutEffect, useState } from 'react';
import { Animated, PanResponder, type PanResponderGestureState, StyleSheet, View } from 'react-native';
import { appState } from '@/platform/app-state';
import { windowSize } from '@/platform/window-size';
import { useReducedMotion } from '../../theme/reduced-motion';
import { ignoreClickOfDrag } from './stray-clicks';

const DECIDED = 12;
const COMPLETE = 72;
const LEAVE_MS = 165;
const RETURN_MS = 125;

/** What a touch that has travelled so far is: "back" to the right, "other" for good; undefined while it may be either. */
export function togetherSwipeDirection(dx: number, dy: number): 'back' | 'other' | undefined {
  if (Math.hypot(dx, dy) < DECIDED) return undefined;
  return dx > 1.5 * Math.abs(dy) ? 'back' : 'other';
}

export function completesTogetherSwipe(dx: number, dy: number): boolean {
  return dx >= COMPLETE && dx > Math.abs(dy);
}

/** How a control with gestures of its own tells the surfaces around it to leave the current touch alone. */
export const SwipeReplyExclusion = createContext<(() => void) | undefined>(undefined);

/** To be called when a touch of the control starts; undefined outside of every surface. */
export function useExcludeSwipeReply(): (() => void) | undefined {
  return useContext(SwipeReplyExclusion);
}

type TogetherBackSurfaceProps = {
  children?: ReactNode;
  onBack: () => void;
  enabled?: boolean;
  /** What is shown: a swipe begun on something else doesn't count. */
  screenKey?: unknown;
  /** Swipes begin also on children that would take the touch themselves. */
  captureHorizontal?: boolean;
};

/** Content that a finger pushes to the right to go back. */
export function TogetherBackSurface({
  children,
  onBack,
  enabled = true,
  screenKey,
  captureHorizontal = false,
}: TogetherBackSurfaceProps) {
  const isStill = useReducedMotion();
  const excludeOuter = useExcludeSwipeReply();
  const latest = { onBack, enabled, screenKey, captureHorizontal, isStill, excludeOuter };
  const [swipe] = useState(() => createSwipe(latest));
  useLayoutEffect(() => {
    swipe.latest = latest;
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: another screen, or none to go back from, ends a swipe
  useLayoutEffect(() => swipe.abandon(), [swipe, enabled, screenKey]);
  useLayoutEffect(() => swipe.abandon, [swipe]);
  useEffect(() => appState.watch(state => state !== 'active' && swipe.abandon()), [swipe]);
  return (
    <View
      {...swipe.handlers}
      collapsable={false}
      onLayout={event => swipe.resize(event.nativeEvent.layout.width)}
      style={styles.surface}
    >
      <Animated.View style={[styles.content, { transform: [{ translateX: swipe.offset }] }]}>
        <SwipeReplyExclusion.Provider value={swipe.exclude}>{children}</SwipeReplyExclusion.Provider>
      </Animated.View>
    </View>
  );
}

type Latest = Required<Pick<TogetherBackSurfaceProps, 'onBack' | 'enabled' | 'captureHorizontal'>> & {
  screenKey: unknown;
  isStill: boolean;
  excludeOuter: (() => void) | undefined;
};

/** The gesture of one surface; it reads `latest` at every event. */
function createSwipe(latest: Latest) {
  const offset = new Animated.Value(0);
  let width = 0;
  let isGivenUp = false;
  /** An inner gesture has just claimed the touch that starts now. */
  let isExcluded = false;
  let settling: Animated.CompositeAnimation | undefined;
  /** Raised by whatever makes the end of a running animation meaningless. */
  let generation = 0;
  /** How far the finger had gone when the surface took the touch: from there the system counts anew. */
  let taken = { dx: 0, dy: 0 };

  const reset = () => {
    generation++;
    settling?.stop();
    settling = undefined;
    offset.setValue(0);
  };
  const abandon = () => {
    isGivenUp = true;
    reset();
  };
  const follow = (dx: number) => {
    if (!swipe.latest.isStill) offset.setValue(Math.max(0, dx));
  };

  const claims = ({ dx, dy, numberActiveTouches }: PanResponderGestureState) => {
    if (!swipe.latest.enabled || isGivenUp || numberActiveTouches !== 1) return false;
    const direction = togetherSwipeDirection(dx, dy);
    if (direction === 'other') isGivenUp = true;
    if (direction !== 'back') return false;
    taken = { dx, dy };
    return true;
  };

  const settle = (completes: boolean) => {
    const own = ++generation;
    const { screenKey, isStill } = swipe.latest;
    const finish = () => {
      if (own !== generation) return;
      settling = undefined;
      offset.setValue(0);
      const { enabled, onBack, screenKey: shown } = swipe.latest;
      if (completes && enabled && Object.is(shown, screenKey)) onBack();
    };
    if (isStill) return finish();
    settling = Animated.timing(offset, {
      toValue: completes ? width || windowSize().width : 0,
      duration: completes ? LEAVE_MS : RETURN_MS,
      useNativeDriver: true,
      isInteraction: false,
    });
    settling.start(({ finished }) => {
      if (finished) finish();
      else if (own === generation) reset();
    });
  };

  const { panHandlers: handlers } = PanResponder.create({
    onStartShouldSetPanResponderCapture: event => {
      isGivenUp = event.nativeEvent.touches.length > 1 || !!settling || isExcluded;
      swipe.latest.excludeOuter?.();
      return false;
    },
    onMoveShouldSetPanResponderCapture: (_, gesture) => swipe.latest.captureHorizontal && claims(gesture),
    onMoveShouldSetPanResponder: (_, gesture) => claims(gesture),
    onPanResponderGrant: () => follow(taken.dx),
    onPanResponderStart: (_, { numberActiveTouches }) => {
      if (numberActiveTouches > 1) abandon();
    },
    onPanResponderMove: (_, { dx, numberActiveTouches }) => {
      if (isGivenUp) return;
      if (numberActiveTouches === 1) follow(taken.dx + dx);
      else abandon();
    },
    onPanResponderRelease: (_, { dx, dy }) => {
      ignoreClickOfDrag();
      settle(!isGivenUp && swipe.latest.enabled && completesTogetherSwipe(taken.dx + dx, taken.dy + dy));
    },
    onPanResponderTerminate: abandon,
  });

  const swipe = {
    latest,
    offset,
    handlers,
    abandon,
    resize(next: number) {
      width = next;
    },
    exclude() {
      isGivenUp = true;
      // A browser tells the controls of a touch before it tells this gesture.
      isExcluded = true;
      setTimeout(() => {
        isExcluded = false;
      });
      swipe.latest.excludeOuter?.();
    },
  };
  return swipe;
}

/** Else a browser would take the swipe itself, and leave the page. */
const noBrowserSwipe = { touchAction: 'pan-y pinch-zoom' } as object;

const styles = StyleSheet.create({
  surface: { flex: 1, minHeight: 0, overflow: 'hidden', ...noBrowserSwipe },
  content: { flex: 1 },
});
