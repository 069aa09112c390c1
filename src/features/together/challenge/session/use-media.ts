import { useEffect, useRef, useState } from 'react';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import type { Medium } from '../media/medium';

type Slot = 'first' | 'example';

/** What is about to be sent: the own step, and the example of a new challenge. Whatever is replaced or left is disposed of. */
export function useMedia() {
  const [media, setMedia] = useState<{ readonly [slot in Slot]?: Medium | undefined }>({});
  const held = useRef(media);
  const put = useSteadyHandler((slot: Slot, medium?: Medium) => {
    held.current[slot]?.dispose();
    held.current = { ...held.current, [slot]: medium };
    setMedia(held.current);
  });
  const clear = useSteadyHandler(() => {
    put('first');
    put('example');
  });
  useEffect(() => clear, [clear]);
  return { ...media, put, clear };
}
