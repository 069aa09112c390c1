import { createMediaQuickZoom, distance, type Point, STEADY } from './quick-zoom';
import type { MediaZoomModel, ZoomTransform } from './zoom-model';

/** What fingers do to a stage. */
export type StageEvents = {
  /** A photo: two taps enlarge it. */
  isImage: boolean;
  width: number;
  /** Which neighbours there are: the previous one lies to the left. */
  hasNeighbour: (direction: 1 | -1) => boolean;
  canDismiss: boolean;
  onTransform: (transform: ZoomTransform, isLed: boolean) => void;
  /** How far the content is pushed to the side, or pulled down. */
  onDrag: (x: number) => void;
  onPull: (y: number) => void;
  onStep: (direction: 1 | -1) => void;
  onDismiss: () => void;
  /** Nothing came of the push or pull. */
  onReturn: () => void;
  onTap: () => void;
  /** No finger is left. */
  onEnd: () => void;
};

type StageGesture = {
  begin(points: readonly Point[], time: number): void;
  move(points: readonly Point[], time: number): void;
  /** `left`: the fingers that stay. */
  lift(left: readonly Point[], released: Point, time: number): void;
  cancel(): void;
  /** The fingers are the stage's alone. */
  isLeading(): boolean;
};

const LONG_PRESS_MS = 500;
const SWIPE = 64;
const LONGEST_SWIPE_MS = 900;
/** Pulled so far, the content is let go wherever it is. */
const FAR_DOWN = 130;
/** A flick closes sooner: units for each millisecond. */
const FLICK = 0.5;
const REST_MS = 100;
/** Where there is no neighbour, the content gives way a little. */
const STIFFNESS = 0.3;

type Mode = 'open' | 'zoom' | 'drag' | 'pull' | 'none';

/** Reads what fingers on a photo or video want: enlarge and move it, the one beside it, away with it, or a tap. */
export function createStageGesture(model: MediaZoomModel, stage: () => StageEvents): StageGesture {
  const taps = createMediaQuickZoom();
  let mode: Mode = 'none';
  let start = { x: 0, y: 0, time: 0 };
  let last = start;
  let speed = 0;
  /** There has been no second finger. */
  let isSingle = false;

  const leave = () => {
    if (mode === 'drag' || mode === 'pull') stage().onReturn();
  };

  const decide = (x: number, y: number): Mode => {
    const { hasNeighbour, canDismiss } = stage();
    if (Math.abs(x) > Math.abs(y)) return hasNeighbour(1) || hasNeighbour(-1) ? 'drag' : 'none';
    return canDismiss && y > 0 ? 'pull' : 'none';
  };

  const gesture: StageGesture = {
    begin(points, time) {
      leave();
      const [finger] = points;
      isSingle = points.length === 1;
      if (stage().isImage) taps.begin(isSingle ? finger : undefined, time);
      mode = isSingle && model.read().scale <= 1 ? 'open' : 'zoom';
      start = { ...finger!, time };
      last = start;
      speed = 0;
      model.begin(points);
    },
    move(points, time) {
      const [finger] = points;
      if (!finger) return;
      taps.move(points.length === 1 ? finger : undefined);
      const [x, y] = [finger.x - start.x, finger.y - start.y];
      if (mode === 'open' && distance(finger, start) > STEADY) mode = decide(x, y);
      if (time > last.time) speed = (finger.y - last.y) / (time - last.time);
      last = { ...finger, time };
      const { hasNeighbour, onDrag, onPull, onTransform } = stage();
      if (mode === 'zoom') onTransform(model.move(points), true);
      // The content doesn't jump by what it took to decide.
      if (mode === 'drag') onDrag((x - Math.sign(x) * STEADY) * (hasNeighbour(x > 0 ? -1 : 1) ? 1 : STIFFNESS));
      if (mode === 'pull') onPull(Math.max(0, y - STEADY));
    },
    lift(left, released, time) {
      if (left.length) {
        taps.cancel();
        model.begin(left);
        return;
      }
      const { isImage, width, hasNeighbour, onStep, onDismiss, onReturn, onTap, onTransform, onEnd } = stage();
      const [x, y] = [released.x - start.x, released.y - start.y];
      const lasted = time - start.time;
      const ended = mode;
      mode = 'none';
      if (ended === 'drag') {
        const direction = x > 0 ? -1 : 1;
        const isSwipe = Math.abs(x) > SWIPE && Math.abs(x) > 1.5 * Math.abs(y) && lasted < LONGEST_SWIPE_MS;
        if (hasNeighbour(direction) && (isSwipe || Math.abs(x) > width / 2)) onStep(direction);
        else onReturn();
      } else if (ended === 'pull') {
        // A finger that rested before it left has thought better of it.
        const isFlick = speed > FLICK && time - last.time < REST_MS;
        if (y > FAR_DOWN || (y > SWIPE && isFlick)) onDismiss();
        else onReturn();
      } else if (isImage) {
        const isDouble = taps.end(released, time);
        if (isDouble) onTransform(model.zoom(model.read().scale > 1 ? 1 : 2, released), false);
      } else if (isSingle && distance(released, start) <= STEADY && lasted < LONG_PRESS_MS) {
        onTap();
      }
      model.end();
      onEnd();
    },
    cancel() {
      leave();
      mode = 'none';
      taps.cancel();
      model.end();
      stage().onEnd();
    },
    isLeading: () => mode === 'zoom' || mode === 'drag' || mode === 'pull',
  };
  return gesture;
}
