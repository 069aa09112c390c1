import { useEffect, useState } from 'react';
import { type RegistrationPolicy, registrationEmailPolicy } from '@/account/service/confirmation';
import { language } from '@/core/i18n/language';
import { useServerReturn } from '@/ui/kit/hooks/server-return';

export const NO_CONDITIONS = 'Не удалось проверить условия регистрации. Вернитесь назад и повторите.';

/** How people can register now, in the language of the interface; `policy` is null when the server didn't tell. */
export function useRegistrationPolicy(say: (text: string) => void) {
  const currentLanguage = language();
  const [policy, setPolicy] = useState<RegistrationPolicy | null>();
  const [attempt, setAttempt] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt asks anew
  useEffect(() => {
    let isCurrent = true;
    setPolicy(undefined);
    registrationEmailPolicy(currentLanguage).then(
      found => isCurrent && setPolicy(found),
      () => {
        if (!isCurrent) return;
        setPolicy(null);
        say(NO_CONDITIONS);
      },
    );
    return () => {
      isCurrent = false;
    };
  }, [currentLanguage, say, attempt]);
  const retry = () => {
    say('');
    setAttempt(attempt + 1);
  };
  useServerReturn(policy === null, retry);
  /** Whether anybody can register now. */
  const isOpen = Boolean(policy?.required && (currentLanguage !== 'ru' || policy.callVerification.enabled));
  return { policy, isOpen, retry };
}
