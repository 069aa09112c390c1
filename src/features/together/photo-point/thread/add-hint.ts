import { useEffect, useRef, useState } from 'react';
import { useAppVisible } from '@/ui/kit/windows/chat-cover';

/** Whether to show people what they can add: for `length` milliseconds of each photo, however often that is interrupted. */
export function useAddHint(photo: string, isWanted: boolean, length = 4000): boolean {
  const [over, setOver] = useState<string>();
  const left = useRef({ photo, time: length });
  const isShown = useAppVisible() && isWanted && over !== photo;
  useEffect(() => {
    if (!isShown) return;
    if (left.current.photo !== photo) left.current = { photo, time: length };
    const { time } = left.current;
    const start = Date.now();
    const timer = setTimeout(() => setOver(photo), time);
    return () => {
      clearTimeout(timer);
      left.current.time = Math.max(0, time - (Date.now() - start));
    };
  }, [isShown, photo, length]);
  return isShown;
}
