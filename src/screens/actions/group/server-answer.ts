/*
 * Keeps the answer to one question together with its loading and error state. Every run of the
 * effect has its own flag, which the cleanup turns off, so a late answer to an earlier question is
 * dropped. The state remembers its subject, by which a render tells whether it still applies.
 */
import { useEffect, useReducer, useState } from 'react';
import { failureText } from '@/core/i18n/failure-text';
import { t } from '@/core/i18n/language';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';

export type ServerAnswer<Answer> = {
  answer?: Answer;
  /** Translated. */
  error: string;
  isLoading: boolean;
};

/** Asks about `subject`, and again whenever that, its `version` or `recheck` says so. Only the last answer counts. */
export function useServerAnswer<Subject, Answer>(
  subject: Subject | undefined,
  version: string,
  ask: (subject: Subject) => Promise<Answer>,
): ServerAnswer<Answer> & { recheck: () => void } {
  const [state, setState] = useState<ServerAnswer<Answer> & { subject?: Subject }>();
  const [attempt, recheck] = useReducer((count: number) => count + 1, 0);
  const start = useSteadyHandler(ask);
  // biome-ignore lint/correctness/useExhaustiveDependencies: both ask the same question again
  useEffect(() => {
    if (subject === undefined) return;
    let isCurrent = true;
    const show = (news: Partial<ServerAnswer<Answer>>) => {
      // The state is replaced as a whole, so loading or an error also removes the previous answer.
      if (isCurrent) setState({ subject, error: '', isLoading: false, ...news });
    };
    show({ isLoading: true });
    start(subject).then(
      answer => show({ answer }),
      failure => show({ error: t(failureText(failure)) }),
    );
    return () => {
      isCurrent = false;
    };
  }, [subject, version, attempt, start]);
  // Right after a change of subject the effect hasn't run yet. The old answer is hidden even then,
  // and loading is reported at once.
  const isKnown = subject !== undefined && state?.subject === subject;
  return { ...(isKnown ? state : { error: '', isLoading: subject !== undefined }), recheck };
}
