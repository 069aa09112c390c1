import { within } from '@/basics/within';
import type { Point } from './quick-zoom';

export const LARGEST = 4;

/** A point of the content, measured from the middle of the stage, is drawn at `scale` times itself plus (`x`, `y`). */
export type ZoomTransform = { readonly scale: number; readonly x: number; readonly y: number };

export type MediaZoomModel = {
  read(): ZoomTransform;
  /** `aspect`: width by height of the content, which at rest is shown whole; without it the last one holds. */
  layout(width: number, height: number, aspect?: number): ZoomTransform;
  /** For another content. */
  reset(): ZoomTransform;
  begin(points: readonly Point[]): void;
  /** Follows the fingers since `begin`; another number of them begins anew, without a jump. */
  move(points: readonly Point[]): ZoomTransform;
  end(): void;
  /** What lies under `focus` stays there. */
  zoom(scale: number, focus?: Point): ZoomTransform;
};

type Gesture = { fingers: number; anchor: Point; distance: number; start: ZoomTransform };

const AT_REST: ZoomTransform = { scale: 1, x: 0, y: 0 };

/** Where a photo or video stands that fingers enlarge and move. Its edges never come inside of the stage. */
export function createMediaZoom(): MediaZoomModel {
  let [width, height, aspect] = [0, 0, 0];
  let shown = AT_REST;
  let gesture: Gesture | undefined;

  function show({ scale, x, y }: ZoomTransform): ZoomTransform {
    const size = Number.isFinite(scale) ? within(scale, 1, LARGEST) : 1;
    const shape = aspect || width / height;
    const sides = Math.max(0, (Math.min(width, height * shape) * size - width) / 2) || 0;
    const ends = Math.max(0, (Math.min(height, width / shape) * size - height) / 2) || 0;
    shown = { scale: size, x: within(x || 0, -sides, sides), y: within(y || 0, -ends, ends) };
    return shown;
  }

  /** The content that `from` showed at the point `held` is shown at the point `at`. */
  function carry(from: ZoomTransform, held: Point, at: Point, scale: number): ZoomTransform {
    const size = within(scale, 1, LARGEST);
    const grown = size / from.scale;
    return show({
      scale: size,
      x: at.x - width / 2 - (held.x - width / 2 - from.x) * grown,
      y: at.y - height / 2 - (held.y - height / 2 - from.y) * grown,
    });
  }

  const model: MediaZoomModel = {
    read: () => shown,
    layout(wide, high, shape = aspect) {
      gesture = undefined;
      [width, height] = [Math.max(0, wide), Math.max(0, high)];
      aspect = Number.isFinite(shape) && shape > 0 ? shape : 0;
      return show(shown);
    },
    reset() {
      gesture = undefined;
      aspect = 0;
      shown = AT_REST;
      return shown;
    },
    begin(points) {
      gesture = points.length ? { ...gripOf(points), start: shown } : undefined;
    },
    move(points) {
      if (!points.length) gesture = undefined;
      else if (gesture?.fingers !== Math.min(2, points.length)) model.begin(points);
      else {
        const { anchor, distance, start } = gesture;
        const now = gripOf(points);
        if (distance > 0) return carry(start, anchor, now.anchor, (start.scale * now.distance) / distance);
        if (start.scale > 1) return carry(start, anchor, now.anchor, start.scale);
      }
      return shown;
    },
    end() {
      gesture = undefined;
    },
    zoom(scale, focus = { x: width / 2, y: height / 2 }) {
      gesture = undefined;
      return carry(shown, focus, focus, Number.isFinite(scale) ? scale : 1);
    },
  };
  return model;
}

/** The middle of the first two fingers and how far they are apart, or the one finger. */
export function gripOf([one, other]: readonly Point[]): Omit<Gesture, 'start'> {
  if (!other) return { fingers: 1, anchor: one!, distance: 0 };
  const anchor = { x: (one!.x + other.x) / 2, y: (one!.y + other.y) / 2 };
  return { fingers: 2, anchor, distance: Math.hypot(one!.x - other.x, one!.y - other.y) };
}
