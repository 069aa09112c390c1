import { useLayoutEffect } from 'react';
import { createListeners } from '@/basics/listeners';
import { askBeforeLeaving } from '@/platform/app-leaving';

const works = new Set<object>();
const listeners = createListeners();

/** Whether somebody has begun something that goes with its screen: what comes by itself leads nowhere else then. */
export const hasBegunWork = (): boolean => works.size > 0;

/** Calls `listener` whenever such work begins or ends. Gives back the function that ends it. */
export const watchBegunWork = listeners.add;

/** Says so for a screen, as long as `isBegun`. Whoever leaves the page meanwhile is asked first: it would go with that, too. */
export function useBegunWork(isBegun: boolean): void {
  useLayoutEffect(() => {
    if (!isBegun) return;
    const work = {};
    works.add(work);
    listeners.notify();
    const stopAsking = askBeforeLeaving();
    return () => {
      stopAsking();
      works.delete(work);
      listeners.notify();
    };
  }, [isBegun]);
}
