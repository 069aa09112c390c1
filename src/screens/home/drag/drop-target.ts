import { within } from '@/basics/within';
import { uiSize } from '@/ui/kit/text/ui-scale';

export type Point = { readonly x: number; readonly y: number };
export type Rectangle = Point & { readonly width: number; readonly height: number };

/** Where something stood in the window when the list was scrolled to `offset`. */
export type Place = Rectangle & { readonly id: string; readonly offset: number };

export type ScrollFigures = { readonly offset: number; readonly contentHeight: number; readonly height: number };

/** How far from a card a finger still points at it. */
const REACH = uiSize(24);
/** So close to either end of the list a finger scrolls it, by so much in a millisecond. */
const EDGE = uiSize(60);
const SPEED = uiSize(7) / 16;

/** Of the places that the finger is at, the one whose middle is nearest; the list is now scrolled to `offset`. */
export function dropTarget(places: readonly Place[], finger: Point, offset: number): string | undefined {
  let nearest: { id: string; distance: number } | undefined;
  for (const place of places) {
    const { id, x, width, height } = place;
    const y = place.y + place.offset - offset;
    const isHit =
      finger.x >= x - REACH && finger.x <= x + width + REACH && finger.y >= y - REACH && finger.y <= y + height + REACH;
    const distance = Math.hypot(finger.x - x - width / 2, finger.y - y - height / 2);
    if (isHit && !(nearest && nearest.distance <= distance)) nearest = { id, distance };
  }
  return nearest?.id;
}

/** Where a list stands after `elapsed` milliseconds with the finger at `y`; `viewport` is its place in the window. */
export function offsetAtEdge(scroll: ScrollFigures, viewport: Rectangle, y: number, elapsed: number): number {
  const way = y < viewport.y + EDGE ? -1 : y > viewport.y + viewport.height - EDGE ? 1 : 0;
  const last = Math.max(0, scroll.contentHeight - scroll.height);
  return way === 0 ? scroll.offset : within(scroll.offset + way * SPEED * elapsed, 0, last);
}
