import { type ReactNode, useEffect, useState } from 'react';
import { LoadingSpinner } from './loading-spinner';

/** Shorter waits go by unseen: a page that flashes up disturbs more than it tells. */
const UNSEEN_MS = 250;

/** Draws its children once a wait has become long, or else a spinner in the middle. */
export function Waiting({ children }: { children?: ReactNode }) {
  const [isLong, setLong] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setLong(true), UNSEEN_MS);
    return () => clearTimeout(timer);
  }, []);
  return isLong && (children ?? <LoadingSpinner />);
}
