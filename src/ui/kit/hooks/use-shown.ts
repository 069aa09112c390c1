import { type RefObject, useEffect, useRef } from 'react';

/** Whether the component is still there: to be asked after a wait. */
export function useShown(): RefObject<boolean> {
  const isShown = useRef(true);
  useEffect(() => {
    isShown.current = true;
    return () => {
      isShown.current = false;
    };
  }, []);
  return isShown;
}
