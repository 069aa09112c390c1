/*
 * Leads from an e-mail address to a new password. `send` gets a request id, `accept` turns the id
 * and the code into `verified`, and `save` uses `verified` with the key and the password. The
 * `can…` flags keep that order for the buttons. Messages about the code go to `codeNotice`, the
 * others to `notice`.
 */
import { useEffect, useState } from 'react';
import {
  type EmailRecovery,
  OLD_PROOF,
  requestPasswordRecovery,
  verifyPasswordRecovery,
} from '@/account/service/confirmation';
import { resetRecoveredPassword } from '@/account/session/password-reset';
import { readAccount } from '@/account/vault/account-record';
import { failureText } from '@/core/i18n/failure-text';
import { sessionChanged } from '@/net/api/access/session';
import { useNotice, useTask } from '@/ui/kit/hooks/use-task';
import { isWholeCode } from '../look/code-field';
import { useResendCountdown } from '../use-resend-countdown';

/**
 * Eleven characters keep saving off, twelve allow it.
 */
const SHORTEST_PASSWORD = 12;

/** The way to a new password: a code by e-mail, then the recovery key where nobody else holds it. */
export function usePasswordRecovery(disabled: boolean) {
  const [email, setEmail] = useState('');
  /** Empty before a code was asked for. */
  const [requestId, setRequestId] = useState('');
  const [code, setCode] = useState('');
  const [recoveryKey, setRecoveryKey] = useState('');
  const [password, setPassword] = useState('');
  const [verified, setVerified] = useState<EmailRecovery>();
  // Only notes that the account record has a key; the key itself isn't copied into this state.
  const [hasDeviceKey, setDeviceKey] = useState(false);
  const [secondsLeft, wait] = useResendCountdown();
  const [notice, say] = useNotice();
  const [codeNotice, sayOfCode] = useNotice();
  const { isBusy, run } = useTask();

  useEffect(() => {
    readAccount().then(
      account => setDeviceKey(Boolean(account?.recoveryKey)),
      // Then the person types the key.
      () => {},
    );
  }, []);

  const canSend = !isBusy && !disabled && email.trim() !== '' && secondsLeft === 0;
  const canAccept = !isBusy && !disabled && requestId !== '' && isWholeCode(code) && !verified;
  // Any one of the three sources is enough; a typed key of blanks alone doesn't count.
  const knowsKey = Boolean(verified?.emailRecoveryRoot) || hasDeviceKey || recoveryKey.trim() !== '';
  const canSave = !isBusy && !disabled && !!verified && password.length >= SHORTEST_PASSWORD && knowsKey;

  // The typed password and recovery key stay, so a new code doesn't mean entering them again.
  const forgetCode = () => {
    setRequestId('');
    setVerified(undefined);
    setCode('');
    sayOfCode('');
  };

  return {
    email,
    // A code belongs to the address it was requested for, so any edit drops it. The countdown runs
    // on, and changing the address doesn't shorten the wait.
    changeEmail(text: string) {
      setEmail(text);
      forgetCode();
    },
    secondsLeft,
    canSend,
    send: () =>
      void run(async () => {
        sayOfCode('');
        // The state changes only after the request succeeded, so a failed resend leaves the
        // earlier id and code usable.
        const { id, retryAfter } = await requestPasswordRecovery(email);
        setRequestId(id);
        setCode('');
        setVerified(undefined);
        wait(retryAfter);
      }, say),

    isCodeSent: requestId !== '',
    code,
    changeCode(text: string) {
      setCode(text);
      sayOfCode('');
    },
    codeNotice,
    canAccept,
    accept: () =>
      void run(async () => {
        say('');
        setVerified(await verifyPasswordRecovery(requestId, code));
      }, sayOfCode),
    verified,

    hasDeviceKey,
    recoveryKey,
    setRecoveryKey,
    password,
    setPassword,
    canSave,
    save: () =>
      void run(async () => {
        sayOfCode('');
        if (!verified) throw new Error('Сначала подтвердите код из письма кнопкой «Принять код».');
        try {
          await resetRecoveredPassword(verified, recoveryKey, password);
        } catch (failure) {
          // With an outdated proof the person has to start from a new code. `forgetCode` leaves
          // `notice` alone, so the rethrown failure still explains why the fields went away.
          if (failureText(failure) === OLD_PROOF) forgetCode();
          throw failure;
        }
        // Reached only on success; after a failure both secrets stay for another try.
        setPassword('');
        setRecoveryKey('');
        sessionChanged();
      }, say),
    notice,
    isBusy,
  };
}
