import { useLayoutEffect } from 'react';
import { createListeners } from '@/basics/listeners';

const works = new Set<object>();
const listeners = createListeners();

/** Whether somebody has begun something that goes with its screen: what comes by itself leads nowhere else then. */
export const hasBegunWork = (): boolean => works.size > 0;

/** Calls `listener` whenever such work begins or ends. Gives back the function that ends it. */
export const watchBegunWork = listeners.add;

/** Says so for a screen, as long as `isBegun`. */
export function useBegunWork(isBegun: boolean): void {
  useLayoutEffect(() => {
    if (!isBegun) return;
    const work = {};
    works.add(work);
    listeners.notify();
    return () => {
      works.delete(work);
      listeners.notify();
    };
  }, [isBegun]);
}
