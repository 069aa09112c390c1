import { OLD_PROOF } from '@/account/service/confirmation';
import { createAccount, ExistingAccountError } from '@/account/session/registration';
import { failureText } from '@/core/i18n/failure-text';
import { language } from '@/core/i18n/language';
import { normalizedRegistrationPhone } from './phone-number';
import type { RecoveryKey } from './use-recovery-key';
import type { RegistrationState } from './use-registration-form';
import { NO_CONDITIONS } from './use-registration-policy';

/**
 * Makes the account of a complete form. Where people have to keep their recovery key, the first call shows it to them, and
 * one with `isKeyConfirmed` makes the account.
 */
export function useAccountCreation(
  form: RegistrationState,
  recoveryKey: RecoveryKey,
): (isKeyConfirmed?: boolean) => void {
  const { entry, consent, call, letter } = form;
  const { texts, say, turnTo } = entry;
  const currentLanguage = language();

  const goToSignIn = (login = texts.login) => {
    entry.change({ login, password: '' });
    turnTo('login');
  };

  const returnToForm = () => {
    call.release();
    turnTo('create');
  };

  const create = async (isKeyConfirmed: boolean) => {
    const { policy, isOpen } = form;
    if (!policy || !isOpen) throw new Error(NO_CONDITIONS);
    const { emailOnlyRecovery } = policy;
    // Should the answer get lost, the next try must not come with another key.
    const sentKey = recoveryKey.make();
    if (!emailOnlyRecovery && !isKeyConfirmed) return turnTo('recovery-key');
    const { login, password, displayName, email } = texts;
    const key = await createAccount({
      login,
      password,
      displayName,
      email,
      language: currentLanguage,
      legal: consent.given,
      recoveryKey: sentKey,
      emailOnlyRecovery,
      ...(currentLanguage === 'ru'
        ? { phone: normalizedRegistrationPhone(texts.phone), phoneToken: call.token }
        : { emailToken: letter.token }),
    });
    if (!key) {
      goToSignIn();
      say('Этот аккаунт уже существовал. Восстановление по e-mail для него пока не настроено.');
    } else if (!emailOnlyRecovery && key !== sentKey) {
      recoveryKey.replace(key);
      entry.change({ password: '' });
      say('Аккаунт уже был создан. Сохраните его действующий ключ восстановления вместо предыдущего файла.');
    } else {
      entry.finish();
    }
  };

  return (isKeyConfirmed = false) => {
    if (entry.isBusy || entry.isOnCall) return;
    if (!form.passes('create')) {
      // While the key was on the screen, the proof of the phone may have run out.
      if (isKeyConfirmed) form.reopen();
      return;
    }
    entry.run(async () => {
      try {
        await consent.require(() => create(isKeyConfirmed), returnToForm);
      } catch (error) {
        if (error instanceof ExistingAccountError) goToSignIn(error.login);
        if (failureText(error) === OLD_PROOF) {
          letter.forget();
          returnToForm();
        }
        throw error;
      }
    });
  };
}
