import { useState } from 'react';
import { sessionChanged, signedOutProfile } from '@/net/api/access/session';
import { useHub } from '@/screens/shell/messenger-context';
import { useNotice, useTask } from '@/ui/kit/hooks/use-task';
import { takeFirstStep } from './first-step';
import type { FormText } from './form-rules';

export type EntryPage = 'choose' | 'create' | 'recovery-key' | 'login' | 'forgot' | 'restore';

export type AccountEntry = ReturnType<typeof useAccountEntry>;

/** The way in, from the first page to the signed-in profile: where somebody is, and what all pages share. */
export function useAccountEntry(signedOut: boolean) {
  const isOnCall = useHub(hub => hub?.calls.active !== undefined);
  const [page, turnTo] = useState<EntryPage>(() => takeFirstStep() ?? 'choose');
  const [texts, setTexts] = useState<Record<FormText, string>>(() => ({
    displayName: '',
    login: (signedOut && signedOutProfile()?.login) || '',
    email: '',
    phone: '',
    password: '',
    passwordAgain: '',
  }));
  const [isPasswordShown, setPasswordShown] = useState(false);
  const [notice, say] = useNotice();
  const { isBusy, run } = useTask();

  const change = (part: Partial<typeof texts>) => setTexts(texts => ({ ...texts, ...part }));
  /** To another page, without the typed password. */
  const leaveTo = (next: EntryPage) => {
    change({ password: '' });
    setPasswordShown(false);
    turnTo(next);
    say('');
  };

  return {
    isOnCall,
    page,
    /** Leaves all as it is, the notice included. */
    turnTo,
    leaveTo,
    goBack() {
      if (!isBusy) leaveTo(page === 'forgot' ? 'login' : 'choose');
    },
    texts,
    change,
    isPasswordShown,
    togglePassword: () => setPasswordShown(!isPasswordShown),
    notice,
    say,
    isBusy,
    /** One thing at a time, on all pages. */
    run: (task: () => Promise<unknown>) => void run(task, say),
    /** The profile has its account: the app goes on with it. */
    finish() {
      change({ password: '' });
      sessionChanged();
    },
  };
}
