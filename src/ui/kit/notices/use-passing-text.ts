import { useEffect, useState } from 'react';
import { NOTICE_DURATION_MS } from '@/core/i18n/use-notice-visible';

/** A text that is forgotten after a while: the same one can be shown again then. */
export function usePassingText(duration = NOTICE_DURATION_MS): [string, (text: string) => void] {
  const [text, setText] = useState('');
  useEffect(() => {
    if (!text) return;
    const timer = setTimeout(() => setText(''), duration);
    return () => clearTimeout(timer);
  }, [text, duration]);
  return [text, setText];
}
