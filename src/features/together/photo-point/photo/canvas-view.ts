import type { Size } from '@/basics/fitted-size';
import { within } from '@/basics/within';
import type { PhotoPoint } from '@/core/formats/photo-point';

/** A photo in its frame: as large as `picture`, and cut off by so much at its left and its top. */
export type CanvasView = Size & { picture: Size; left: number; top: number };

type CanvasRoom = {
  /** How wide it may be. */
  width: number;
  maxHeight: number;
  /** Width by height, of the photo. */
  ratio: number;
  /** Of the frame, when that is another: then it shows a part of the photo, around `focus`. */
  aspect?: number | undefined;
  focus: PhotoPoint;
};

export function canvasView({ width: room, maxHeight, ratio, aspect = ratio, focus }: CanvasRoom): CanvasView {
  const width = Math.min(room, Math.max(1, maxHeight) * aspect);
  const height = width / aspect;
  const wide = Math.max(width, height * ratio);
  const picture = { width: wide, height: wide / ratio };
  return {
    width,
    height,
    picture,
    left: within(focus.x * picture.width - width / 2, 0, picture.width - width),
    // The head of a pin stands above its point.
    top: within(focus.y * picture.height - 0.55 * height, 0, picture.height - height),
  };
}

/** Where a point of the photo is seen in the frame. */
export function placeInView({ x, y }: PhotoPoint, { picture, left, top }: CanvasView): { x: number; y: number } {
  return { x: x * picture.width - left, y: y * picture.height - top };
}

const TOP_ROOM = 51;
const LEAN = 20;

/** The same for a pin, whose head has to stay in the frame. `lean`: how it stands where there is room. */
export function pinInView(point: PhotoPoint, view: CanvasView, lean: number) {
  const { x, y } = placeInView(point, view);
  const across = x / view.width;
  return { x, y, shift: across < 0.1 ? LEAN : across > 0.9 ? -LEAN : lean, isBelow: y < TOP_ROOM };
}
