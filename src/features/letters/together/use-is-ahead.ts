import { useEffect, useState } from 'react';
import { sharedTime } from '@/basics/shared-time';

/** Whether a moment of the shared time is still to come. */
export function useIsAhead(moment: number): boolean {
  const [passed, setPassed] = useState(0);
  useEffect(() => {
    const left = moment - sharedTime();
    if (left <= 0) return;
    const timer = setTimeout(() => setPassed(moment), left);
    return () => clearTimeout(timer);
  }, [moment]);
  return passed !== moment && moment > sharedTime();
}
