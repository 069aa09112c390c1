import type { View } from 'react-native';

export type Measurable = Pick<View, 'measure' | 'measureInWindow'>;
export type ViewPlace = { x: number; y: number; width: number; height: number };

/** Where a view is drawn in the window, as fingers and the keyboard count it. Of one that is gone nothing is heard. */
export function placeOf(view: Measurable): Promise<ViewPlace> {
  // The other way to measure leaves the status bar out.
  return new Promise(resolve => {
    view.measure((_x, _y, width, height, x, y) => resolve({ x, y, width, height }));
  });
}
