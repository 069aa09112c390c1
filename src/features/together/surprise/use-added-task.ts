import { useEffect, useState } from 'react';
import { useBegunWork } from '@/ui/kit/windows/begun-work';
import { useUnsentWords } from '@/ui/kit/windows/unsent-words';

/**
 * A task that is being written for an event that has begun. Once that `isOver`, its words wait in the message field of the
 * chat, and `moved` hears of it.
 */
export function useAddedTask(isOver: boolean, moved: () => void) {
  const [input, setInput] = useState('');
  useBegunWork(input !== '', 'app');
  const leave = useUnsentWords(input, () => {
    setInput('');
    moved();
  });
  useEffect(() => {
    if (isOver) leave();
  }, [isOver, leave]);
  return { input, setInput, leave };
}
