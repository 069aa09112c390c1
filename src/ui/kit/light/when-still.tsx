import { type ReactNode, useEffect, useState } from 'react';
import { isScreenStill, whenStill } from '@/basics/still-screen';

type WhenStillProps = {
  /** It is drawn at once all the same: what was loaded before. Only asked at first. */
  isReady?: boolean;
  children: ReactNode;
};

/**
 * Holds what nobody can look at or touch while a list flies past: it comes once the list slows down. Whatever is around it keeps
 * its place.
 */
export function WhenStill({ isReady = false, children }: WhenStillProps) {
  const [isDrawn, setDrawn] = useState(() => isReady || isScreenStill());
  useEffect(() => (isDrawn ? undefined : whenStill(() => setDrawn(true))), [isDrawn]);
  return isDrawn ? children : null;
}
