import { useEffect, useRef } from 'react';
import { within } from '@/basics/within';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';

const PHOTO_MS = 5000;
const TICK_MS = 100;
/** A page that stood still must not skip a photo. */
const LONGEST_TICK_MS = 250;

/** Counts how long a photo was seen while `isRunning`, and tells its end. */
export function useDisplayTime(isRunning: boolean, onProgress: (fraction: number) => void, onEnd: () => void): void {
  const seen = useRef(0);
  const tick = useSteadyHandler((passed: number) => {
    seen.current += within(passed, 0, LONGEST_TICK_MS);
    onProgress(Math.min(1, seen.current / PHOTO_MS));
    if (seen.current < PHOTO_MS) return;
    seen.current = 0;
    onEnd();
  });
  useEffect(() => {
    if (!isRunning) return;
    let last = Date.now();
    const timer = setInterval(() => {
      const now = Date.now();
      tick(now - last);
      last = now;
    }, TICK_MS);
    return () => clearInterval(timer);
  }, [isRunning, tick]);
}
