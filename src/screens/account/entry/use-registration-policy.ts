import { useEffect, useState } from 'react';
import { type RegistrationPolicy, registrationEmailPolicy } from '@/account/service/confirmation';
import type { Language } from '@/core/i18n/language';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';

/**
 * How people can register now; null when the server didn't tell. Asked for each time the form opens and when its language
 * changes; kept after it has closed.
 */
export function useRegistrationPolicy(
  isFormOpen: boolean,
  language: Language,
  onFailure: () => void,
): { policy: RegistrationPolicy | null | undefined; retry: () => void } {
  const [policy, setPolicy] = useState<RegistrationPolicy | null>();
  const [attempt, setAttempt] = useState(0);
  const fail = useSteadyHandler(onFailure);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt asks anew
  useEffect(() => {
    if (!isFormOpen) return;
    let isCurrent = true;
    setPolicy(undefined);
    registrationEmailPolicy(language).then(
      found => isCurrent && setPolicy(found),
      () => {
        if (!isCurrent) return;
        setPolicy(null);
        fail();
      },
    );
    return () => {
      isCurrent = false;
    };
  }, [isFormOpen, language, fail, attempt]);
  return { policy, retry: () => setAttempt(attempt + 1) };
}

/** Whether anybody can register in this language of the interface. */
export function isRegistrationOpen(policy: RegistrationPolicy | null | undefined, language: Language): boolean {
  return Boolean(policy?.required && (language !== 'ru' || policy.callVerification.enabled));
}
