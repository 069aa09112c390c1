import { useEffect, useReducer } from 'react';
import type { CallState } from '@/calls/state/call-state';
import { useAppVisible } from '@/ui/kit/windows/chat-cover';

const SECOND = 1000;

/** As 0:07 or 75:03. A call that has just begun by another clock hasn't lasted less than nothing. */
function duration({ startedAt }: Pick<CallState, 'startedAt'>): string {
  const seconds = startedAt === undefined ? 0 : Math.max(0, Math.floor((Date.now() - startedAt) / SECOND));
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;
}

/** Draws the component that uses it again every second, as long as somebody can see it. */
export function useCallDuration(call: Pick<CallState, 'startedAt'>, isShown = true): string {
  const { startedAt } = call;
  const [, draw] = useReducer((count: number) => count + 1, 0);
  const isTicking = useAppVisible() && isShown && startedAt !== undefined;
  useEffect(() => {
    if (!isTicking) return;
    draw();
    const timer = setInterval(draw, SECOND);
    return () => clearInterval(timer);
  }, [isTicking]);
  return duration(call);
}
