import { useEffect, useState } from 'react';
import { waitAtLetter } from '@/chat/letters/joint-opening';
import { failureText } from '@/core/i18n/failure-text';
import type { SocialLetter } from '@/model/letters/social-letter';
import { useHub } from '@/screens/shell/messenger-context';

type Readiness = {
  /** This person wants to open the letter. */
  ready: boolean;
  /** They did, and then something else came. */
  interrupted: boolean;
  setReady(ready: boolean): void;
};

/** Tells the server that this person is ready to open a letter, while nothing keeps them from it. Failures are said in Russian. */
export function useReadiness(letter: SocialLetter, mayWait: boolean, say: (failure: string) => void): Readiness {
  const hub = useHub(hub => hub);
  const [state, setState] = useState<'idle' | 'ready' | 'interrupted'>('idle');
  const isReady = state === 'ready';
  if (isReady && !mayWait) setState('interrupted');
  // biome-ignore lint/correctness/useExhaustiveDependencies: only the name of the letter counts
  useEffect(() => {
    if (!hub || !isReady) return;
    return waitAtLetter(hub, letter, failure => {
      setState(failure ? 'idle' : 'interrupted');
      if (failure) say(failureText(failure));
    });
  }, [hub, isReady, say]);
  return {
    ready: isReady,
    interrupted: state === 'interrupted',
    setReady: ready => setState(ready ? 'ready' : 'idle'),
  };
}
