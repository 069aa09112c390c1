import { useEffect, useRef, useState } from 'react';
import type { OpenChat } from '@/chat/open-chat';
import { failureText } from '@/core/i18n/failure-text';
import { useShown } from '@/ui/kit/hooks/use-shown';
import { useTask } from '@/ui/kit/hooks/use-task';
import { CHAT_CHANGED } from '../sending/put-steps';

/** The rules of a challenge refuse in English what fits it no more: somebody else has moved it on, or left. */
function wordsOf(failure: unknown): string {
  const text = failureText(failure);
  return /^(?:Invalid )?challenge /i.test(text) ? CHAT_CHANGED : text;
}

/** What is done in the window, one thing at a time, and ends with it. `onBegin` is called before each. */
export function useChallengeWork(chat: OpenChat, onBegin: () => void) {
  const isShown = useShown();
  const { isBusy, run } = useTask();
  const [error, say] = useState('');
  const [progress, setProgress] = useState<string>();
  const work = useRef<AbortController>(undefined);
  useEffect(() => () => work.current?.abort(), []);
  return {
    isShown,
    isBusy,
    error,
    say,
    /** As “1 / 3”, while steps are being sent. */
    progress,
    sending: {
      chat,
      // Also while the app is out of sight: nobody else could take part in a challenge that is half out.
      check() {
        if (!isShown.current) throw new Error(CHAT_CHANGED);
      },
      onProgress: (done: number, total: number) => setProgress(`${done} / ${total}`),
    },
    perform: (task: (signal: AbortSignal) => Promise<void>) =>
      run(
        async () => {
          onBegin();
          work.current = new AbortController();
          try {
            await task(work.current.signal);
          } finally {
            setProgress(undefined);
          }
        },
        say,
        wordsOf,
      ),
  };
}
