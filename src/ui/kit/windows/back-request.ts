import { createContext, useContext, useEffect } from 'react';
import { takeBackRequest } from '@/platform/back-request';
import { useSteadyHandler } from '../hooks/steady-handler';

/** The window in which something is drawn: they are counted as they open, from 1. */
export const WindowOrder = createContext(0);

/** While `active`, the device's "back" calls `goBack` in place of leaving the app. Windows have their `onRequestClose` for it. */
export function useBackRequest(active: boolean, goBack: () => void): void {
  const latest = useSteadyHandler(goBack);
  const window = useContext(WindowOrder);
  useEffect(() => (active ? takeBackRequest(latest, window) : undefined), [active, latest, window]);
}
