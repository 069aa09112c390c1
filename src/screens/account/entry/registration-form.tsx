/*
 * Lays out the registration page: the account's fields, the legal agreements, the proof of a phone
 * or an e-mail address, and the button that creates the account. What is typed and how far the
 * person has come lives in `form`, which is handed on to the parts. The language of the app picks
 * the proof: Russian gets `PhoneField` and `CallStep`, other languages get `EmailCodeStep`. Either
 * step of proof waits for `isOpen`, while the phone field is there before, since its number can
 * decide whether a call is possible.
 */
import { StyleSheet, View } from 'react-native';
import { language, t } from '@/core/i18n/language';
import { saveLanguagePreference } from '@/core/i18n/language-preference';
import { keyboard } from '@/platform/keyboard';
import { TogetherBrandHeader } from '@/ui/kit/brand/brand-footer';
import { Button } from '@/ui/kit/controls/button';
import { TransientNotice } from '@/ui/kit/notices/transient-notice';
import { registrationAppearance } from '@/ui/kit/pages/registration-appearance';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors, themedStyles } from '@/ui/theme/themed-styles';
import { emailWord } from '../look/email-word';
import { FieldIssue } from '../look/notices';
import { PasswordEye } from '../look/password-eye';
import { RegistrationSection, RegistrationWave } from '../look/warm-entry';
import { LegalAgreements } from '../profile/legal-agreements';
import { sharedKeyText } from '../profile/shared-key';
import { RegistrationAvailability } from './availability';
import { EmailCodeStep } from './email-code-step';
import { RegistrationCall } from './phone-call';
import { isForeignPhone } from './phone-number';
import { RegistrationField } from './registration-field';
import type { RegistrationState } from './use-registration-form';
import { NO_CONDITIONS } from './use-registration-policy';

/**
 * The inner parts take the whole state instead of picked values, because `RegistrationField` and
 * the steps need it too.
 */
type FormProps = { form: RegistrationState };

type RegistrationFormProps = FormProps & {
  compact: boolean;
  hideBrandFooter: boolean;
  onBack: () => void;
  /**
   * Called by the create button and also by submitting the first password field. That field
   * doesn't look at the button's `disabled`, so the receiver can't count on the button's
   * conditions being met.
   */
  onCreate: () => void;
};

/**
 * Between the agreements and the last button, `policy` and `isOpen` decide what is shown. An
 * undefined `policy` means that the conditions are still being checked, and a line says so. When
 * it is known, null included, but the form isn't open, an issue appears: in Russian with a policy
 * it says that this number can't be called, otherwise it is `NO_CONDITIONS`. An open form shows
 * the proof instead. The create button needs `isOpen` and, in Russian, `call.token` as well.
 */
export function RegistrationForm(props: RegistrationFormProps) {
  const { form, compact, hideBrandFooter, onBack, onCreate } = props;
  const isRussian = language() === 'ru';
  // `isOnCall` holds back just the create button on this page, while `isBusy` disables the way
  // back and the inputs too.
  const { texts, isBusy, isPasswordShown, togglePassword, isOnCall } = form.entry;
  // `issues.passwordAgain` also silences the notice about different passwords. The issue under the
  // field can have the very same words, and they would be shown twice.
  const { issues, isOpen, consent, call, policy, blurs } = form;
  // Freezes the agreements and the availability checks. A prop like this takes effect with the
  // next render, so the agreements' `onChange` also asks `call.isLockedNow()` and drops a change
  // that comes while the call is locked.
  const isFixed = isBusy || call.isLocked;
  return (
    <>
      <Button registration secondary compact icon="back" disabled={isBusy} onPress={onBack}>
        {t('Назад')}
      </Button>
      <SectionText matchIos accessibilityRole="header" style={looks.title}>
        {t('Создайте свой аккаунт')}
      </SectionText>
      <RegistrationSection title={t('Данные аккаунта')} icon="people" />
      <RegistrationField
        form={form}
        field="displayName"
        label={t('Ваше имя')}
        placeholder={t('Как вас будут видеть собеседники')}
        autoCapitalize="words"
        autoComplete="name"
        maxLength={40}
      />
      <RegistrationField
        form={form}
        field="login"
        label={t('Логин')}
        placeholder={t('Придумайте логин')}
        autoCapitalize="none"
        autoComplete="username"
        maxLength={40}
      >
        <RegistrationAvailability field="login" value={texts.login} disabled={isFixed} blur={blurs.login} />
      </RegistrationField>
      <RegistrationField
        form={form}
        field="email"
        label={emailWord[language()]}
        keyboardType="email-address"
        autoCapitalize="none"
        autoComplete="email"
        maxLength={254}
      >
        <RegistrationAvailability field="email" value={texts.email} disabled={isFixed} blur={blurs.email} />
      </RegistrationField>
      <SectionText matchIos style={looks.small}>
        {t('Не ошибись. Восстановление доступа если забыли логин/пароль выполняется только через e-mail')}
      </SectionText>
      <RegistrationField
        form={form}
        field="password"
        label={t('Пароль')}
        placeholder={t('Пароль: не меньше 12 символов')}
        secureTextEntry={!isPasswordShown}
        autoCapitalize="none"
        autoComplete="new-password"
        maxLength={128}
        onSubmitEditing={onCreate}
      >
        <PasswordEye isShown={isPasswordShown} onPress={togglePassword} />
      </RegistrationField>
      <RegistrationField
        form={form}
        field="passwordAgain"
        label={t('Повторите пароль')}
        secureTextEntry={!isPasswordShown}
        autoCapitalize="none"
        autoComplete="new-password"
        maxLength={128}
      >
        <PasswordEye isShown={isPasswordShown} onPress={togglePassword} />
      </RegistrationField>
      {texts.password !== '' &&
        texts.passwordAgain !== '' &&
        texts.passwordAgain !== texts.password &&
        !issues.passwordAgain && (
          <TransientNotice accessibilityRole="alert" style={looks.mismatch}>
            {t('Пароли не совпадают. Повторите пароль.')}
          </TransientNotice>
        )}
      <LegalAgreements
        key={consent.edition}
        registration
        compact
        disabled={isFixed}
        onChange={(isReady, given) => call.isLockedNow() || consent.change(isReady, given)}
        onRetry={form.retry}
      />
      <FieldIssue text={issues.legal} />
      <FieldIssue text={issues.policy} />
      {policy === undefined && (
        <SectionText matchIos style={looks.small}>
          {t('Проверяем условия регистрации…')}
        </SectionText>
      )}
      {isRussian && <PhoneField form={form} />}
      {policy !== undefined && !isOpen && (
        <FieldIssue text={isRussian && policy ? 'Проверка звонком для этого номера пока недоступна.' : NO_CONDITIONS} />
      )}
      {isOpen && (isRussian ? <CallStep form={form} /> : <EmailCodeStep form={form} compact={compact} />)}
      {isOpen && policy?.emailOnlyRecovery && (
        <SectionText matchIos style={looks.small}>
          {t(sharedKeyText)}
        </SectionText>
      )}
      {/* The notice itself stands above the form, out of sight from down here. */}
      {isRussian && isOpen && <FieldIssue text={form.notice?.text} />}
      <Button
        registration
        prominent
        disabled={isBusy || isOnCall || !isOpen || (isRussian && !call.token)}
        onPress={onCreate}
      >
        {t(isBusy ? 'Подождите…' : 'Создать аккаунт')}
      </Button>
      {!hideBrandFooter && (
        <>
          <TogetherBrandHeader />
          <RegistrationWave />
        </>
      )}
    </>
  );
}

/**
 * Takes the phone number and offers English, with its proof by e-mail, to those who can't be
 * called. The offer appears as soon as the first digits tell a foreign number: `+49` does, `+7`
 * doesn't. It also appears when a policy is there but the form isn't open. While the policy is
 * undefined or null this second condition is false, so missing conditions aren't blamed on the
 * number.
 */
function PhoneField({ form }: FormProps) {
  // `run` carries the change of language. Once `language()` is no longer `ru`, the next render of
  // the form leaves this field out, and an open form shows the e-mail step instead of the call.
  const { texts, isBusy, run } = form.entry;
  // The code stands outside the translated text, so translations hold the words alone.
  const hint = `${t('Введите номер с кодом страны')} (+7)`;
  return (
    <>
      <RegistrationSection title={t('Подтверждение телефона')} icon="phone" />
      <RegistrationField
        form={form}
        field="phone"
        label={t('Номер телефона')}
        placeholder="+7 (999) 123-45-67"
        keyboardType="phone-pad"
        autoComplete="tel"
        returnKeyType="done"
        maxLength={32}
        onSubmitEditing={keyboard.dismiss}
      />
      <SectionText matchIos style={looks.small}>
        {hint}
      </SectionText>
      {(isForeignPhone(texts.phone) || (form.policy && !form.isOpen)) && (
        <>
          <SectionText matchIos accessibilityLiveRegion="polite" style={looks.small}>
            {t(
              'Звонком подтверждаются только номера России и Казахстана. В английской версии аккаунт создаётся по e-mail, а русский язык потом можно вернуть в настройках.',
            )}
          </SectionText>
          <Button
            registration
            secondary
            compact
            disabled={isBusy || form.call.isLocked}
            onPress={() => run(() => saveLanguagePreference('en'))}
          >
            {t('Перейти на английский')}
          </Button>
        </>
      )}
    </>
  );
}

/**
 * The `key` ties one `RegistrationCall` to one attempt and one `binding`. When either changes,
 * React unmounts the component along with the state of its hooks and mounts a new one, so a number
 * or failure of the earlier call isn't carried over. Without the key, the old state would live on
 * under the new props.
 */
function CallStep({ form }: FormProps) {
  // Only `isBusy` disables this step. `call.isLocked` freezes the fields above but isn't passed
  // here, so the lock doesn't take the dial button away.
  const { texts, isBusy } = form.entry;
  // The proof travels upwards: `RegistrationCall` reports it to `call.onVerified`, and the create
  // button of the page looks at `call.token`.
  const { call, binding } = form;
  return (
    <View style={styles.step}>
      <RegistrationCall
        key={`${call.attempt} ${binding}`}
        login={texts.login}
        phone={texts.phone}
        email={texts.email}
        legal={form.consent.given}
        ready={form.isReadyForCall}
        disabled={isBusy}
        onVerified={call.onVerified}
        onRequestStateChange={call.onRequestStateChange}
        locale={language()}
      />
      <FieldIssue text={form.issues.phoneCode} />
    </View>
  );
}

const looks = themedStyles(() => {
  const { title, small } = registrationAppearance(uiSize, colors);
  // The notice about different passwords is the small text in the color of errors, so it follows
  // any change to the small text.
  return { title, small, mismatch: { ...small, color: colors.errorInk } };
});

const styles = StyleSheet.create({ step: { gap: uiSize(4) } });
