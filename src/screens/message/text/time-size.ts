import { useReducer } from 'react';

export type Size = { width: number; height: number };

const known = new Map<string, Size>();

/**
 * How large the time of a message is, by a key that stands for all that changes it; `first` until one was measured. A
 * text that comes on screen later has the right room at once: to draw it again would cost as much as the first time.
 */
export function useTimeSize(key: string, first: Size): [size: Size, learn: (measure: () => Size) => void] {
  const [, draw] = useReducer((count: number) => count + 1, 0);
  const size = known.get(key);
  return [
    size ?? first,
    measure => {
      const found = known.get(key) ?? measure();
      // Nothing has a size in a page that isn't shown yet.
      if (found === size || !found.width) return;
      known.set(key, found);
      draw();
    },
  ];
}
