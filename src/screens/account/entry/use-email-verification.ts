import { useState } from 'react';
import { type LegalConsent, requestRegistrationEmail, verifyRegistrationEmail } from '@/account/service/confirmation';
import { failureText } from '@/core/i18n/failure-text';
import { language } from '@/core/i18n/language';
import { keyboard } from '@/platform/keyboard';
import { isWholeCode } from '../look/code-field';
import { useResendCountdown } from '../use-resend-countdown';

const nothing = { requestId: '', code: '', token: '', failure: '' };

export type EmailVerification = ReturnType<typeof useEmailVerification>;

/** The proof of an address by the code of a letter. Another login, address or language begins it anew. */
export function useEmailVerification(login: string, email: string) {
  const binding = JSON.stringify([login, email, language()]);
  const [held, setHeld] = useState({ ...nothing, binding });
  if (held.binding !== binding) setHeld({ ...nothing, binding });
  const change = (part: Partial<typeof nothing>) =>
    setHeld(held => (held.binding === binding ? { ...held, ...part } : held));
  const [secondsLeft, wait] = useResendCountdown();
  const { requestId, code, token, failure } = held;
  return {
    isSent: requestId !== '',
    code,
    token,
    failure,
    secondsLeft,
    canAccept: requestId !== '' && isWholeCode(code) && !token,
    type: (code: string) => change({ code, failure: '' }),
    /** What was proven no longer holds. */
    forget: () => change(nothing),
    /** Fails in the server's words. */
    async send(legal: LegalConsent | undefined) {
      change({ failure: '' });
      const { id, retryAfter } = await requestRegistrationEmail(login, email, legal);
      change({ ...nothing, requestId: id });
      wait(retryAfter);
    },
    /** A wrong code is told beside the code, in `failure`. */
    async accept() {
      change({ failure: '' });
      try {
        change({ token: await verifyRegistrationEmail(login, requestId, code) });
        keyboard.dismiss();
      } catch (error) {
        change({ failure: failureText(error) });
      }
    },
  };
}
