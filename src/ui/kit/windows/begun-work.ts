import { useLayoutEffect } from 'react';
import { createListeners } from '@/basics/listeners';
import { askBeforeLeaving } from '@/platform/app-leaving';

/** What still has it when its screen closes: nothing, the app until it ends, or the device. */
type Keeper = 'nobody' | 'app' | 'device';

const works = new Set<{ keeper: Keeper }>();
const listeners = createListeners();

/** Whether somebody is making something: what comes by itself leads nowhere else then. */
export const hasBegunWork = (): boolean => works.size > 0;

/** Whether some of it would go with its screen. */
export const hasFragileWork = (): boolean => [...works].some(({ keeper }) => keeper === 'nobody');

/** Calls `listener` after such work has begun or ended. Gives back the function that ends it. */
export const watchBegunWork = listeners.add;

/** Says so for a screen, as long as `isBegun`. Whoever leaves the page meanwhile is asked first, unless the device has it. */
export function useBegunWork(isBegun: boolean, keeper: Keeper = 'nobody'): void {
  useLayoutEffect(() => {
    if (!isBegun) return;
    const work = { keeper };
    works.add(work);
    const stopAsking = keeper === 'device' ? () => {} : askBeforeLeaving();
    tell();
    return () => {
      stopAsking();
      works.delete(work);
      tell();
    };
  }, [isBegun, keeper]);
}

/** Later, as one work may end and the next begin in the same moment. */
function tell(): void {
  queueMicrotask(listeners.notify);
}
