import { createContext, useContext } from 'react';

/**
 * A chat background that can be held hands down, to all that is touchable on it, what ends its own hold for the current
 * touch. Elsewhere there is nothing to end.
 */
export const CancelBackgroundHold = createContext<() => void>(() => {});

/** To be called when a touch of something on the background starts. */
export function useCancelBackgroundHold(): () => void {
  return useContext(CancelBackgroundHold);
}
