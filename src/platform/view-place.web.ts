import type { Measurable, ViewPlace } from './view-place';

export function placeOf(view: Measurable): Promise<ViewPlace> {
  // The other way to measure overlooks what is moved while it's drawn.
  return new Promise(resolve => {
    view.measureInWindow((x, y, width, height) => resolve({ x, y, width, height }));
  });
}
