import { useEffect, useRef } from 'react';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { envelopeActionSound } from '@/ui/sounds/alerts';

/** Lets it be heard when a letter is opened while it is on screen, and then calls `opened`. */
export function useOpening(isOpened: boolean, opened?: () => void): void {
  const was = useRef(isOpened);
  const tell = useSteadyHandler(() => opened?.());
  useEffect(() => {
    if (isOpened && !was.current) {
      envelopeActionSound('open');
      tell();
    }
    was.current = isOpened;
  }, [isOpened, tell]);
}
