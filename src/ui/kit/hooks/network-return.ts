import { useEffect } from 'react';
import { watchNetworkReturn } from '@/chat/network-return';
import { useSteadyHandler } from './steady-handler';

/** Calls `goOn` when the device has a network again, as long as something on the page is missing. */
export function useNetworkReturn(isMissing: boolean, goOn: () => void): void {
  const latest = useSteadyHandler(goOn);
  useEffect(() => {
    if (isMissing) return watchNetworkReturn(latest);
  }, [isMissing, latest]);
}
