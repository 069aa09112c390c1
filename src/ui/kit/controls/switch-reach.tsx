import type { ReactNode } from 'react';

/** Around a switch, which a browser draws lower than a finger needs. Android's own is large enough. */
export function SwitchReach({ children }: { children: ReactNode }): ReactNode {
  return children;
}
