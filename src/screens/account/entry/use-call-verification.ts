import { useLayoutEffect, useRef, useState } from 'react';
import { language } from '@/core/i18n/language';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';

/**
 * The proof of a phone number. It holds for the values with which it was made, so the form is locked from the moment a
 * number is asked for.
 */
export function useCallVerification(binding: string) {
  // Read at each edit: one that comes before the form is drawn anew must not get through.
  const lock = useRef({ isLocked: false, isIssued: false });
  const [isLocked, setLocked] = useState(false);
  const [proof, setProof] = useState({ binding: '', token: '' });
  const [attempt, setAttempt] = useState(0);
  const change = (isLocked: boolean, isIssued: boolean) => {
    lock.current = { isLocked, isIssued };
    setLocked(isLocked);
  };
  const release = useSteadyHandler(() => {
    change(false, false);
    setProof({ binding: '', token: '' });
    setAttempt(attempt => attempt + 1);
  });
  const currentLanguage = language();
  // Before the form's own effects: as long as it is locked, it misses that the consent in the old language has ended.
  // biome-ignore lint/correctness/useExhaustiveDependencies: a call is confirmed in one language
  useLayoutEffect(() => release(), [currentLanguage, release]);
  return {
    isLocked,
    /** Another one after each `release`: then the person begins anew. */
    attempt,
    isLockedNow: () => lock.current.isLocked,
    token: proof.binding === binding ? proof.token : '',
    onVerified: (token: string) => setProof({ binding, token }),
    /** A first request that failed frees the form again; once a number was given out, it stays as it is. */
    onRequestStateChange(state: 'requesting' | 'issued' | 'failed') {
      const isIssued = lock.current.isIssued || state === 'issued';
      change(state !== 'failed' || isIssued, isIssued);
    },
    /** The form can be changed again. The proof stays, for as long as its values do. */
    unlock: () => change(false, false),
    release,
  };
}
