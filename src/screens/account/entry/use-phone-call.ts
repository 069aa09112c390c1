/*
 * Requests a number for the person to call, then polls the server until the call is confirmed or
 * the number runs out. `request` stores the issued call, and that starts the effect. Its `look`
 * runs at once, by timer and whenever the app becomes active, and lets `ask` query the server when
 * a question is due. A confirmed answer hands its token to `onVerified`, which gets an empty
 * string once a confirmed call runs out.
 */
import { useEffect, useRef, useState } from 'react';
import {
  type RegistrationCall as IssuedCall,
  requestRegistrationCall,
  verifyRegistrationCall,
} from '@/account/service/confirmation';
import { timePassed } from '@/basics/time-passed';
import { within } from '@/basics/within';
import { failureText } from '@/core/i18n/failure-text';
import { appState } from '@/platform/app-state';
import { keyboard } from '@/platform/keyboard';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { useShown } from '@/ui/kit/hooks/use-shown';
import type { RegistrationCallProps } from './phone-call';

const POLL_MS = 3000;
const LONGEST_PAUSE_MS = 60_000;

type Issued = IssuedCall & { at: number };

/**
 * `expiresIn` is in seconds and `at` in milliseconds: with 120, the number has run out from
 * 120,000 ms after `at` on, that moment included.
 */
const hasRunOut = ({ at, expiresIn }: Issued, now?: number) => timePassed(at, now) >= expiresIn * 1000;

/** Gets a number to call, and asks the server until it has been called or the number has run out. */
export function usePhoneCall(props: RegistrationCallProps) {
  const { login, phone, email, legal, ready, disabled, locale, onRequestStateChange } = props;
  const onVerified = useSteadyHandler(props.onVerified);
  const [issued, setIssued] = useState<Issued>();
  const [now, setNow] = useState(0);
  const [isRequesting, setRequesting] = useState(false);
  const [isConfirmed, setConfirmed] = useState(false);
  const [failure, fail] = useState('');
  // A ref, as a second tap before the next render would still read the old `isRequesting`.
  const isRunning = useRef(false);
  const isShown = useShown();

  const request = async () => {
    if (isRunning.current || disabled || !ready) return;
    isRunning.current = true;
    keyboard.dismiss();
    setRequesting(true);
    fail('');
    onRequestStateChange('requesting');
    try {
      const call = await requestRegistrationCall(login, phone, email, legal, locale);
      if (!isShown.current) return;
      const now = Date.now();
      setNow(now);
      setIssued({ ...call, at: now });
      onRequestStateChange('issued');
    } catch (error) {
      if (!isShown.current) return;
      fail(failureText(error));
      onRequestStateChange('failed');
    } finally {
      isRunning.current = false;
      setRequesting(false);
    }
  };

  useEffect(() => {
    if (!issued) return;
    let isCurrent = true;
    let isAsking = false;
    let hasFailed = false;
    let askedAt = 0;
    let pause = 0;
    let timer: ReturnType<typeof setTimeout>;

    const ask = async () => {
      isAsking = true;
      // Set before the request, so that a failed one, which brings no `retryAfter`, is followed by
      // the shortest pause.
      pause = POLL_MS;
      try {
        const { confirmed, token, retryAfter } = await verifyRegistrationCall(login, issued.id);
        pause = within(retryAfter * 1000, POLL_MS, LONGEST_PAUSE_MS);
        // An answer for a replaced effect or a number that ran out meanwhile is dropped; `finally`
        // still notes the time.
        if (!isCurrent || hasRunOut(issued)) return;
        if (hasFailed) fail('');
        hasFailed = false;
        if (!confirmed || !token) return;
        fail('');
        setConfirmed(true);
        onVerified(token);
      } catch (error) {
        hasFailed = true;
        if (isCurrent) fail(failureText(error));
      } finally {
        askedAt = Date.now();
        isAsking = false;
      }
    };
    const look = async () => {
      const now = Date.now();
      setNow(now);
      // Returning here sets no new timer, which ends the polling.
      if (hasRunOut(issued, now)) {
        if (!isConfirmed) return;
        setConfirmed(false);
        onVerified('');
        return;
      }
      // Both start at 0, so the first look asks at once. With a pause of 10 s, the looks at about
      // 3, 6 and 9 s pass and the one at 12 s asks.
      const isDue = timePassed(askedAt, now) >= pause;
      if (!isConfirmed && !isAsking && isDue && !disabled && appState.current === 'active') await ask();
      // The cleanup may have run during the await; a timer set now would outlive it.
      if (!isCurrent) return;
      // A look from the timer and one from the app's return can overlap; clearing first leaves a
      // single timer.
      clearTimeout(timer);
      timer = setTimeout(() => void look(), POLL_MS);
    };
    void look();
    const stopWatching = appState.watch(state => state === 'active' && void look());
    return () => {
      isCurrent = false;
      clearTimeout(timer);
      stopWatching();
    };
  }, [issued, login, isConfirmed, disabled, onVerified]);

  return {
    isConfirmed,
    isRequesting,
    failure,
    fail,
    /** To be called; nothing before one was asked for and after it has run out. */
    number: issued && !hasRunOut(issued, now) ? issued.numbers[0] : undefined,
    request: () => void request(),
  };
}
