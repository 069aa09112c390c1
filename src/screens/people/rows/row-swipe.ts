import { Animated, PanResponder, type PanResponderGestureState } from 'react-native';
import { within } from '@/basics/within';
import { windowSize } from '@/platform/window-size';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { ignoreClickOfDrag } from '@/ui/kit/windows/stray-clicks';

const DECIDED = uiSize(12);
const OPENED = uiSize(28);
const EDGE = uiSize(8);
/** How far a row is pulled to the right before it counts: less where the finger has little room. */
const NEAREST_FAVORITE = uiSize(28);
const FARTHEST_FAVORITE = uiSize(64);
const STEEPNESS = 1.3;

/** What a row that is being pulled shows behind it; "armed" when letting go would change the favourites. */
export type Pull = 'favorite' | 'armed' | 'delete' | undefined;

export type RowSwipeRules = {
  railWidth: number;
  /** Whether the buttons behind the row are shown. */
  isOpen: boolean;
  disabled: boolean;
  allowDelete: boolean;
  onFavorite: (() => void) | undefined;
  onReveal: (open: boolean) => void;
  onPull: (pull: Pull) => void;
};

/** The sideways gesture of one row; it reads `rules` at every event. */
export function createRowSwipe(rules: RowSwipeRules) {
  const offset = new Animated.Value(0);
  let mode: 'favorite' | 'delete' | undefined;
  let hasOtherFingers = false;
  let touchedAt = 0;
  let favoriteAt = FARTHEST_FAVORITE;
  let pull: Pull;
  /** How far the finger had gone when the row took the touch: from there the system counts anew. */
  let taken = { dx: 0, dy: 0 };

  const rest = () => (swipe.rules.isOpen ? -swipe.rules.railWidth : 0);
  const settle = () => offset.setValue(rest());
  const tell = (next: Pull) => {
    if (next !== pull) swipe.rules.onPull(next);
    pull = next;
  };
  const cancel = () => {
    hasOtherFingers = true;
    tell(undefined);
    settle();
  };

  const claims = ({ dx, dy, numberActiveTouches }: PanResponderGestureState): boolean => {
    const { disabled, isOpen, allowDelete, onFavorite } = swipe.rules;
    if (disabled || hasOtherFingers || numberActiveTouches !== 1) return false;
    if (Math.abs(dx) <= DECIDED || Math.abs(dx) <= STEEPNESS * Math.abs(dy)) return false;
    const next = isOpen || dx < 0 ? 'delete' : 'favorite';
    if (next === 'delete' ? !allowDelete : !onFavorite) return false;
    mode = next;
    taken = { dx, dy };
    const room = 0.7 * (windowSize().width - touchedAt - EDGE);
    favoriteAt = within(room, NEAREST_FAVORITE, FARTHEST_FAVORITE);
    return true;
  };

  const follow = (dx: number) => {
    const { railWidth } = swipe.rules;
    tell(mode === 'favorite' && dx >= favoriteAt ? 'armed' : mode);
    offset.setValue(mode === 'favorite' ? within(dx, 0, railWidth) : within(rest() + dx, -railWidth, 0));
  };

  const release = (dx: number, dy: number) => {
    const { disabled, railWidth, onReveal, onFavorite } = swipe.rules;
    tell(undefined);
    if (hasOtherFingers || disabled) {
      settle();
    } else if (mode === 'delete') {
      const opens = rest() + dx < -OPENED;
      offset.setValue(opens ? -railWidth : 0);
      onReveal(opens);
    } else {
      offset.setValue(0);
      if (dx < favoriteAt || dx <= STEEPNESS * Math.abs(dy)) return;
      onReveal(false);
      onFavorite?.();
    }
  };

  const { panHandlers: handlers } = PanResponder.create({
    onStartShouldSetPanResponderCapture({ nativeEvent }) {
      hasOtherFingers = nativeEvent.touches.length > 1;
      touchedAt = nativeEvent.pageX;
      return false;
    },
    onMoveShouldSetPanResponderCapture: (_, gesture) => claims(gesture),
    onPanResponderGrant: () => follow(taken.dx),
    onPanResponderStart: (_, { numberActiveTouches }) => {
      if (numberActiveTouches > 1) cancel();
    },
    onPanResponderMove: (_, { dx, numberActiveTouches }) => {
      if (numberActiveTouches !== 1) cancel();
      else if (!hasOtherFingers) follow(taken.dx + dx);
    },
    onPanResponderRelease: (_, { dx, dy }) => {
      ignoreClickOfDrag();
      release(taken.dx + dx, taken.dy + dy);
    },
    onPanResponderTerminate: cancel,
  });

  const swipe = { rules, offset, handlers, settle };
  return swipe;
}
