import { type ReactNode, type Ref, type RefObject, useContext, useLayoutEffect, useRef } from 'react';
import {
  Animated,
  PanResponder,
  type PanResponderGestureState,
  type StyleProp,
  StyleSheet,
  type View,
  type ViewStyle,
} from 'react-native';
import { within } from '@/basics/within';
import { ignoreClickOfDrag } from '@/ui/kit/windows/stray-clicks';
import { type BackGesture, ChatBackGesture } from './back-gesture';
import { SwipedView } from './swiped-view';

const DECIDED = 14;
const FARTHEST = 72;
const COMPLETE = 48;

type SwipeReplyProps = {
  ref?: Ref<View> | undefined;
  children?: ReactNode;
  /** Of a swipe to the left. */
  onReply?: (() => void) | undefined;
  /** Of a swipe to the right. */
  onExit?: (() => void) | undefined;
  /** Takes all free room, and swipes before its children do. */
  fill?: boolean;
  /** True while the touch belongs to a gesture inside. */
  gestureExclusion?: RefObject<boolean>;
  allowSwipe?: () => boolean;
  style?: StyleProp<ViewStyle>;
};

/** A row that is pulled to the left to answer it, and to the right to leave the chat. */
export function SwipeReply({ ref, children, fill = false, style, ...actions }: SwipeReplyProps) {
  const scene = useContext(ChatBackGesture);
  const latest = useRef<Latest>({ scene });
  const leaveScene = useRef<() => void>(undefined);
  useLayoutEffect(() => {
    latest.current = { ...actions, fill, scene };
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: another scene ends what moved the former one
  useLayoutEffect(() => () => leaveScene.current?.(), [scene]);
  const begin = (setMoving: (isMoving: boolean) => void) => {
    const swipe = createSwipe(latest, setMoving);
    leaveScene.current = swipe.leaveScene;
    return swipe;
  };
  return (
    <SwipedView ref={ref} begin={begin} style={[styles.row, fill && styles.fill, style]}>
      {children}
    </SwipedView>
  );
}

type Direction = 'reply' | 'exit';
type Latest = Omit<SwipeReplyProps, 'ref' | 'children' | 'style'> & { scene: { begin: () => BackGesture } | null };

/** The gesture of one row; it reads `latest` at every event. */
function createSwipe(latest: RefObject<Latest>, setMoving: (isMoving: boolean) => void) {
  const offset = new Animated.Value(0);
  let isVertical = false;
  let candidate: Direction | undefined;
  let active: Direction | undefined;
  let back: BackGesture | undefined;
  /** How far the finger had gone when the row took the touch: from there the system counts anew. */
  let taken = { dx: 0, dy: 0 };

  const isAllowed = () => !latest.current.gestureExclusion?.current && latest.current.allowSwipe?.() !== false;
  const leaveScene = () => {
    back?.cancel();
    back = undefined;
  };
  const cancel = () => {
    active = undefined;
    candidate = undefined;
    leaveScene();
    offset.setValue(0);
    setMoving(false);
  };

  const claims = ({ dx, dy, numberActiveTouches }: PanResponderGestureState): boolean => {
    if (numberActiveTouches !== 1 || isVertical || !isAllowed()) return false;
    const [across, along] = [Math.abs(dx), Math.abs(dy)];
    if (along > DECIDED && along >= across) {
      isVertical = true;
      return false;
    }
    const direction = dx < 0 ? 'reply' : 'exit';
    const { onReply, onExit } = latest.current;
    if (!(direction === 'reply' ? onReply : onExit) || across <= DECIDED || across <= 1.5 * along) return false;
    candidate = direction;
    taken = { dx, dy };
    return true;
  };

  const follow = (dx: number) => {
    if (back) back.move(dx);
    else if (active === 'reply') offset.setValue(within(dx, -FARTHEST, 0));
    else offset.setValue(within(dx, 0, FARTHEST));
  };

  const { panHandlers: handlers } = PanResponder.create({
    onStartShouldSetPanResponderCapture: ({ nativeEvent }) => {
      if (nativeEvent.touches.length <= 1) {
        isVertical = false;
        candidate = undefined;
        const { gestureExclusion } = latest.current;
        if (gestureExclusion) gestureExclusion.current = false;
      }
      return false;
    },
    onMoveShouldSetPanResponderCapture: (_, gesture) => !!latest.current.fill && claims(gesture),
    onMoveShouldSetPanResponder: (_, gesture) => claims(gesture),
    onPanResponderGrant() {
      leaveScene();
      active = candidate;
      candidate = undefined;
      if (active === 'exit') back = latest.current.scene?.begin();
      offset.setValue(0);
      setMoving(!back);
      follow(taken.dx);
    },
    onPanResponderReject() {
      candidate = undefined;
    },
    onPanResponderStart: (_, { numberActiveTouches }) => {
      if (numberActiveTouches > 1) cancel();
    },
    onPanResponderMove: (_, { dx, numberActiveTouches }) => {
      if (!active) return;
      if (numberActiveTouches === 1 && isAllowed()) follow(taken.dx + dx);
      else cancel();
    },
    onPanResponderRelease: (_, { dx, dy }) => {
      ignoreClickOfDrag();
      if (!active) return;
      const isReply = active === 'reply';
      active = undefined;
      const distance = (taken.dx + dx) * (isReply ? -1 : 1);
      const isComplete = isAllowed() && distance >= COMPLETE && Math.abs(taken.dy + dy) < 0.65 * distance;
      const act = () => {
        if (isAllowed()) (isReply ? latest.current.onReply : latest.current.onExit)?.();
      };
      if (back) {
        back.finish(isComplete, act);
        back = undefined;
        return;
      }
      Animated.spring(offset, { toValue: 0, useNativeDriver: true }).start(
        ({ finished }) => finished && setMoving(false),
      );
      if (isComplete) act();
    },
    onPanResponderTerminate: cancel,
    onPanResponderTerminationRequest: () => false,
  });

  return { offset, handlers, leaveScene };
}

const styles = StyleSheet.create({
  fill: { flex: 1 },
  row: {
    // Else one long word would push a message out of the screen.
    maxWidth: '100%',
    // Else a browser would take the swipe itself, and leave the page, or mark the words that a mouse swipes over.
    ...({ touchAction: 'pan-y pinch-zoom', userSelect: 'none' } as object),
  },
});
