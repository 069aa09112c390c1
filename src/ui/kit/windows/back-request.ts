import { useEffect } from 'react';
import { takeBackRequest } from '@/platform/back-request';
import { useSteadyHandler } from '../hooks/steady-handler';

/** While `active`, the device's "back" calls `goBack` in place of leaving the app. Windows have their `onRequestClose` for it. */
export function useBackRequest(active: boolean, goBack: () => void): void {
  const latest = useSteadyHandler(goBack);
  useEffect(() => (active ? takeBackRequest(latest) : undefined), [active, latest]);
}
