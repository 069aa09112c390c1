import { useEffect, useState } from 'react';
import { language } from '@/core/i18n/language';
import { loadSettings } from '@/model/contacts/own-profile/settings';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import type { Blur } from './availability';
import { type AccountFormValues, type FormText, type RegistrationStep, registrationIssues } from './form-rules';
import { formatRegistrationPhone, usesRegistrationCall } from './phone-number';
import type { AccountEntry } from './use-account-entry';
import { useCallVerification } from './use-call-verification';
import { useConsent } from './use-consent';
import type { EmailVerification } from './use-email-verification';
import { useFormCheck } from './use-form-check';
import { useRegistrationPolicy } from './use-registration-policy';

const AFTER_TAP_MS = 250;

export type RegistrationState = ReturnType<typeof useRegistrationForm>;

/** What somebody new types, agrees to and proves, and what of it is still missing. */
export function useRegistrationForm(entry: AccountEntry, letter: EmailVerification) {
  const currentLanguage = language();
  const isRussian = currentLanguage === 'ru';
  const { texts, change } = entry;
  const { login, email, phone } = texts;
  const conditions = useRegistrationPolicy(entry.say);
  const { policy } = conditions;
  const consent = useConsent();
  const [blurs, setBlurs] = useState<Partial<Record<FormText, Blur>>>({});
  const binding = JSON.stringify([login.trim().toLowerCase(), phone, email, currentLanguage, consent.given ?? null]);
  const call = useCallVerification(binding);
  const isCallable = usesRegistrationCall(policy, currentLanguage, phone);
  useOwnName(name => {
    if (!call.isLockedNow()) change({ displayName: texts.displayName || name });
  });

  const values: AccountFormValues = {
    ...texts,
    legalReady: consent.isReady,
    emailRequired: policy ? true : null,
    callRequired: isRussian,
    phoneRequired: isRussian,
    phoneToken: call.token,
    emailToken: letter.token,
    phoneEligible: policy?.callVerification.enabled ? isCallable : undefined,
  };
  const missing = registrationIssues(values, 'create');
  const { issues, ...check } = useFormCheck((step: RegistrationStep) => registrationIssues(values, step), entry);
  const ofLeftFields = Object.fromEntries(Object.entries(missing).filter(([field]) => field in blurs));

  return {
    entry,
    ...conditions,
    ...check,
    issues: { ...ofLeftFields, ...issues },
    consent,
    letter,
    call,
    binding,
    /** Whether nothing but the call is missing. */
    isReadyForCall: isCallable && Object.keys(missing).every(key => key === 'phoneCode'),
    edit(field: FormText, text: string) {
      if (call.isLockedNow()) return;
      change({ [field]: field === 'phone' ? formatRegistrationPhone(text, phone) : text });
    },
    /** From the recovery key, to what was typed and confirmed before. */
    reopen() {
      call.unlock();
      entry.turnTo('create');
    },
    blurs,
    /** From then on the field says what is wrong with it. Not at once: a tap on a button below must still find it there. */
    leaveField(field: FormText) {
      const blur = { value: texts[field] };
      setTimeout(() => setBlurs(blurs => ({ ...blurs, [field]: blur })), AFTER_TAP_MS);
    },
  };
}

/** Hands over the name that the profile of this device has already. Without one, the person types it. */
function useOwnName(take: (name: string) => void): void {
  const latest = useSteadyHandler(take);
  useEffect(() => {
    let isCurrent = true;
    loadSettings().then(
      settings => isCurrent && settings && latest(settings.displayName),
      () => {},
    );
    return () => {
      isCurrent = false;
    };
  }, [latest]);
}
