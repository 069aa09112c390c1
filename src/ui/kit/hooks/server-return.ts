import { useEffect } from 'react';
import { watchServerReturn } from '@/net/route/server-return';
import { useSteadyHandler } from './steady-handler';

/** Calls `goOn` when there is a way to the server again, as long as something on the page is missing. */
export function useServerReturn(isMissing: boolean, goOn: () => void): void {
  const latest = useSteadyHandler(goOn);
  useEffect(() => {
    if (isMissing) return watchServerReturn(latest);
  }, [isMissing, latest]);
}
