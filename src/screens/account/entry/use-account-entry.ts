import { useEffect, useLayoutEffect, useState } from 'react';
import { type LegalConsent, OLD_PROOF } from '@/account/service/confirmation';
import { createAccount, ExistingAccountError } from '@/account/session/registration';
import { signIn } from '@/account/session/sign-in';
import { exportRecoveryKey } from '@/account/vault/recovery-export';
import { generateRecoveryKey } from '@/account/vault/recovery-key';
import { failureText } from '@/core/i18n/failure-text';
import { t } from '@/core/i18n/language';
import { saveLanguagePreference } from '@/core/i18n/language-preference';
import { useLanguage } from '@/core/i18n/use-language';
import { loadSettings } from '@/model/contacts/own-profile/settings';
import { sessionChanged, signedOutProfile } from '@/net/api/access/session';
import { showAlert } from '@/platform/alert-dialog';
import { keyboard } from '@/platform/keyboard';
import { useHub } from '@/screens/shell/messenger-context';
import { useServerReturn } from '@/ui/kit/hooks/server-return';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { useNotice, useTask } from '@/ui/kit/hooks/use-task';
import { useBegunWork } from '@/ui/kit/windows/begun-work';
import type { Blur } from './availability';
import { takeFirstStep } from './first-step';
import {
  type AccountFormIssues,
  type AccountFormValues,
  accountFormIssues,
  type FormScope,
  type FormText,
} from './form-rules';
import { formatRegistrationPhone, normalizedRegistrationPhone, usesRegistrationCall } from './phone-number';
import { useCallVerification } from './use-call-verification';
import { useEmailVerification } from './use-email-verification';
import { isRegistrationOpen, useRegistrationPolicy } from './use-registration-policy';

export type EntryMode = 'choose' | 'create' | 'login' | 'restore' | 'forgot' | 'recovery-key';

const AFTER_TAP_MS = 250;

const CHECK_FIELDS = 'Проверьте отмеченные поля.';
const NO_CONSENT = 'Ознакомьтесь с документами и подтвердите согласие.';
const NO_CONDITIONS = 'Не удалось проверить условия регистрации. Вернитесь назад и повторите.';

/** The way in, from the first page to the signed-in profile. Nothing of it is stored before the account is. */
export function useAccountEntry(signedOut: boolean) {
  const language = useLanguage();
  const isOnCall = useHub(hub => hub?.active !== undefined);
  const [mode, setMode] = useState<EntryMode>(() => takeFirstStep() ?? 'choose');
  const [texts, setTexts] = useState<Record<FormText, string>>(() => ({
    displayName: '',
    login: (signedOut && signedOutProfile()?.login) || '',
    email: '',
    phone: '',
    password: '',
    passwordAgain: '',
  }));
  const [isPasswordShown, setPasswordShown] = useState(false);
  const [scope, setScope] = useState<FormScope>();
  const [blurs, setBlurs] = useState<Partial<Record<FormText, Blur>>>({});
  const [legal, setLegal] = useState<{ isReady: boolean; consent?: LegalConsent | undefined }>({ isReady: false });
  /** Grows when the documents are to be loaded anew. */
  const [legalEdition, setLegalEdition] = useState(0);
  const [recoveryKey, setRecoveryKey] = useState('');
  const [isKeySaved, setKeySaved] = useState(false);
  /** The account was there already, and its key is on the screen: the person is signed in. */
  const [isExisting, setExisting] = useState(false);
  const [notice, say] = useNotice();
  const { isBusy, run } = useTask();

  const { login, email, phone, password } = texts;
  const isRussian = language === 'ru';
  // Behind the recovery key the form stays open: asked for anew, it would forget that the phone was confirmed.
  const isFormOpen = mode === 'create' || mode === 'recovery-key';
  const { policy, retry } = useRegistrationPolicy(isFormOpen, language, () => say(NO_CONDITIONS));
  const retryPolicy = () => {
    say('');
    retry();
  };
  useServerReturn(mode === 'create' && policy === null, retryPolicy);
  const isOpen = isRegistrationOpen(policy, language);
  const binding = JSON.stringify([login.trim().toLowerCase(), phone, email, language, legal.consent ?? null]);
  const call = useCallVerification(binding);
  const letter = useEmailVerification(login, email, language);
  const isCallable = usesRegistrationCall(policy, language, phone);

  const form: AccountFormValues = {
    ...texts,
    legalReady: legal.isReady,
    emailRequired: policy ? true : null,
    callRequired: isRussian,
    phoneRequired: isRussian,
    phoneToken: call.token,
    emailToken: letter.token,
    phoneEligible: policy?.callVerification.enabled ? isCallable : undefined,
  };

  // With the panel all that was typed and confirmed would be gone, while the person is on the phone or reads the letter.
  const isProving = call.isLocked || call.token !== '' || letter.isSent;
  useBegunWork(mode === 'recovery-key' || (mode === 'create' && isProving));

  const scopeIssues = scope ? accountFormIssues(form, scope) : {};
  const hasIssues = Object.keys(scopeIssues).length > 0;
  const leftIssues =
    mode === 'create' ? Object.entries(accountFormIssues(form, 'create')).filter(([field]) => field in blurs) : [];
  const issues: AccountFormIssues = { ...Object.fromEntries(leftIssues), ...scopeIssues };

  const change = (part: Partial<typeof texts>) => setTexts(texts => ({ ...texts, ...part }));
  const release = useSteadyHandler(call.release);
  const isLockedNow = useSteadyHandler(call.isLockedNow);

  // Before the form's own effects: as long as it is locked, it misses that the consent in the old language has ended.
  // biome-ignore lint/correctness/useExhaustiveDependencies: a call is confirmed in one language
  useLayoutEffect(() => release(), [language, release]);

  useEffect(() => {
    if (mode !== 'create') return;
    let isCurrent = true;
    loadSettings().then(
      settings => {
        if (!settings || !isCurrent || isLockedNow()) return;
        setTexts(texts => ({ ...texts, displayName: texts.displayName || settings.displayName }));
      },
      // Then the person types the name.
      () => {},
    );
    return () => {
      isCurrent = false;
    };
  }, [mode, isLockedNow]);

  /** Leaves the notice, which says why the page has changed. */
  const goToSignIn = (part: Partial<typeof texts> = {}) => {
    change({ ...part, password: '' });
    call.release();
    setScope(undefined);
    setMode('login');
  };

  const choose = (next: EntryMode) => {
    if (next !== mode) {
      call.release();
      setBlurs({});
    }
    setMode(next);
    setScope(undefined);
    say('');
  };

  /** To another page, without the typed password. */
  const leaveTo = (next: EntryMode) => {
    change({ password: '' });
    setPasswordShown(false);
    choose(next);
  };

  /** From the recovery key, to what was typed and confirmed before. */
  const returnToForm = () => {
    call.unlock();
    setMode('create');
  };

  const passes = (scope: FormScope) => {
    setScope(scope);
    const isComplete = Object.keys(accountFormIssues(form, scope)).length === 0;
    if (!isComplete) say(CHECK_FIELDS);
    return isComplete;
  };

  /** The server may have newer documents than those on the form: that is shown with them. */
  const withConsent = async (work: () => Promise<void>) => {
    try {
      await work();
    } catch (error) {
      if (failureText(error) !== NO_CONSENT) throw error;
      setLegalEdition(legalEdition + 1);
      call.release();
      setMode('create');
      throw new Error('Документы изменились. Ознакомьтесь с ними и подтвердите согласие.');
    }
  };

  const finish = () => {
    change({ password: '' });
    sessionChanged();
  };

  const create = async (isConfirmed: boolean) => {
    const { consent } = legal;
    if (!legal.isReady) throw new Error(NO_CONSENT);
    if (!policy || !isOpen) throw new Error(NO_CONDITIONS);
    const number = isRussian ? normalizedRegistrationPhone(phone) : undefined;
    if (password.length < 12 || password.length > 128) {
      throw new Error('Придумайте пароль от 12 до 128 символов. Можно несколько слов.');
    }
    const { emailOnlyRecovery } = policy;
    if (!emailOnlyRecovery && !isConfirmed) {
      // Whoever comes here again may have saved the key already.
      setRecoveryKey(recoveryKey || generateRecoveryKey());
      setMode('recovery-key');
      return;
    }
    if (!emailOnlyRecovery && !(recoveryKey && isKeySaved)) {
      throw new Error('Сохраните ключ восстановления перед регистрацией.');
    }
    const sentKey = recoveryKey || generateRecoveryKey();
    // Should the answer get lost, the next try must not come with another key.
    setRecoveryKey(sentKey);
    const key = await createAccount({
      login,
      password,
      displayName: texts.displayName,
      email,
      language,
      legal: consent,
      recoveryKey: sentKey,
      emailOnlyRecovery,
      ...(isRussian ? { phone: number, phoneToken: call.token } : { emailToken: letter.token }),
    });
    if (!key) {
      goToSignIn();
      say('Этот аккаунт уже существовал. Восстановление по e-mail для него пока не настроено.');
    } else if (!emailOnlyRecovery && key !== sentKey) {
      setRecoveryKey(key);
      setKeySaved(false);
      setExisting(true);
      change({ password: '' });
      say('Аккаунт уже был создан. Сохраните его действующий ключ восстановления вместо предыдущего файла.');
    } else {
      finish();
    }
  };

  return {
    mode,
    leaveTo,
    goBack() {
      if (isBusy) return;
      if (mode === 'forgot') choose('login');
      else if (mode === 'create' && call.token) askToGiveUpNumber(() => leaveTo('choose'));
      else if (mode !== 'recovery-key') leaveTo('choose');
      else if (isExisting) sessionChanged();
      else {
        returnToForm();
        say('');
      }
    },
    texts,
    edit(field: FormText, text: string) {
      if (call.isLockedNow()) return;
      change({ [field]: field === 'phone' ? formatRegistrationPhone(text, phone) : text });
    },
    issues,
    isPasswordShown,
    togglePassword: () => setPasswordShown(!isPasswordShown),
    blurs,
    /** From then on the field says what is wrong with it. Not at once: a tap on a button below must still find it there. */
    leaveField(field: FormText) {
      const blur = { value: texts[field] };
      setTimeout(() => setBlurs(blurs => ({ ...blurs, [field]: blur })), AFTER_TAP_MS);
    },
    changeConsent(isReady: boolean, consent?: LegalConsent) {
      if (!call.isLockedNow()) setLegal({ isReady, consent });
    },
    consent: legal.consent,
    legalEdition,
    policy,
    retryPolicy,
    isOpen,
    binding,
    call,
    /** Whether nothing but the call is missing. */
    isReadyForCall: isCallable && Object.keys(accountFormIssues(form, 'create')).every(key => key === 'phoneCode'),
    letter,
    /** There an address is proven, not a phone. */
    goOnInEnglish: () => void run(() => saveLanguagePreference('en'), say),
    sendCode() {
      if (isBusy || !isOpen || letter.secondsLeft || !passes('email')) return;
      keyboard.dismiss();
      void run(() => withConsent(() => letter.send(legal.consent)), say);
    },
    acceptCode() {
      if (letter.canAccept) void run(letter.accept, say);
    },
    signIn() {
      if (isBusy || isOnCall || !passes('login')) return;
      void run(async () => {
        await signIn(login, password);
        finish();
      }, say);
    },
    /** First shows the recovery key, where the person has to keep one; with `isConfirmed` makes the account. */
    create(isConfirmed = false) {
      if (isBusy || isOnCall) return;
      // While the key was on the screen, the proof of the phone may have run out.
      if (!passes('create')) {
        if (mode === 'recovery-key') returnToForm();
        return;
      }
      void run(async () => {
        try {
          await withConsent(() => create(isConfirmed));
        } catch (error) {
          if (error instanceof ExistingAccountError) goToSignIn({ login: error.login });
          if (failureText(error) === OLD_PROOF) {
            letter.forget();
            call.release();
            setMode('create');
          }
          throw error;
        }
      }, say);
    },
    recoveryKey,
    isKeySaved,
    toggleKeySaved: () => setKeySaved(!isKeySaved),
    saveKey: () => void run(() => exportRecoveryKey(login, recoveryKey), say),
    isExisting,
    enterExisting: sessionChanged,
    notice: notice?.text === CHECK_FIELDS && !hasIssues ? undefined : notice,
    isBusy,
    isOnCall,
  };
}

function askToGiveUpNumber(goBack: () => void): void {
  showAlert(t('Номер телефона подтвержден'), t('Если вернуться назад, его придётся подтвердить ещё одним звонком.'), [
    { text: t('Отмена'), style: 'cancel' },
    { text: t('Назад'), style: 'destructive', onPress: goBack },
  ]);
}

export type AccountEntry = ReturnType<typeof useAccountEntry>;
