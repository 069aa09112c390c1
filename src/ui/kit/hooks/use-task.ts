import { useCallback, useRef, useState } from 'react';
import { failureText } from '@/core/i18n/failure-text';
import { useFocusAfterWork } from '../keyboard/focus';

/** A text for the user, still to be translated. The same text said again is another notice, and is shown anew. */
export type Notice = { readonly text: string; readonly id: number };

let notices = 0;

/** The latest notice of a screen, and what says another one; the empty text takes it away. */
export function useNotice(): [notice: Notice | undefined, say: (text: string) => void] {
  const [notice, setNotice] = useState<Notice>();
  const say = useCallback((text: string) => setNotice(text ? { text, id: ++notices } : undefined), []);
  return [notice, say];
}

export type RunTask = (
  task: () => Promise<unknown>,
  say: (text: string) => void,
  otherwise?: string | ((failure: unknown) => string),
) => Promise<void>;

/**
 * Runs one task of a screen at a time: what is started meanwhile is dropped. A failure is said in its own words, or in those
 * of `otherwise` when it has none. Where that is a function, it has the word on every failure.
 */
export function useTask(): { isBusy: boolean; run: RunTask } {
  const [isBusy, setBusy] = useState(false);
  useFocusAfterWork(isBusy);
  // Two presses can come before the screen is drawn again.
  const isRunning = useRef(false);
  const run: RunTask = useCallback(async (task, say, otherwise) => {
    if (isRunning.current) return;
    isRunning.current = true;
    setBusy(true);
    say('');
    try {
      await task();
    } catch (error) {
      say(typeof otherwise === 'function' ? otherwise(error) : failureText(error, otherwise));
    } finally {
      isRunning.current = false;
      setBusy(false);
    }
  }, []);
  return { isBusy, run };
}
