export type Point = { readonly x: number; readonly y: number };

/** A finger that has gone further than this moves something. */
export const STEADY = 12;
const LONGEST_TAP_MS = 250;
const LONGEST_PAUSE_MS = 300;
const FARTHEST = 28;

type QuickZoomDetector = {
  /** Without a point there is no single finger. */
  begin(point: Point | undefined, time: number): void;
  move(point: Point | undefined): void;
  /** True when this was the second tap of two. */
  end(point: Point | undefined, time: number): boolean;
  cancel(): void;
};

type Tap = { point: Point; time: number };

/** Finds out whether somebody taps twice at one place. */
export function createMediaQuickZoom(): QuickZoomDetector {
  let press: Tap | undefined;
  let lastTap: Tap | undefined;

  const detector: QuickZoomDetector = {
    begin(point, time) {
      press = point && { point, time };
      if (!press) lastTap = undefined;
    },
    move(point) {
      if (press && !(point && distance(point, press.point) <= STEADY)) detector.cancel();
    },
    end(point, time) {
      const [pressed, before] = [press, lastTap];
      detector.cancel();
      const isTap =
        point && pressed && time - pressed.time <= LONGEST_TAP_MS && distance(point, pressed.point) <= STEADY;
      if (!isTap) return false;
      if (before && time - before.time <= LONGEST_PAUSE_MS && distance(point, before.point) <= FARTHEST) return true;
      lastTap = { point, time };
      return false;
    },
    cancel() {
      press = undefined;
      lastTap = undefined;
    },
  };
  return detector;
}

export const distance = (one: Point, other: Point) => Math.hypot(one.x - other.x, one.y - other.y);
