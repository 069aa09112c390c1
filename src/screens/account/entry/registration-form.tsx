import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { useLanguage } from '@/core/i18n/use-language';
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
import type { AccountEntry } from './use-account-entry';

type RegistrationFormProps = { entry: AccountEntry; compact: boolean; hideBrandFooter: boolean };

export function RegistrationForm({ entry, compact, hideBrandFooter }: RegistrationFormProps) {
  const language = useLanguage();
  const isRussian = language === 'ru';
  const { texts, issues, isBusy, isOpen, call, policy } = entry;
  const isFixed = isBusy || call.isLocked;
  return (
    <>
      <Button registration secondary compact icon="back" disabled={isBusy} onPress={entry.goBack}>
        {t('Назад')}
      </Button>
      <SectionText matchIos accessibilityRole="header" style={looks.title}>
        {t('Создайте свой аккаунт')}
      </SectionText>
      <RegistrationSection title={t('Данные аккаунта')} icon="people" />
      <RegistrationField
        entry={entry}
        field="displayName"
        label={t('Ваше имя')}
        placeholder={t('Как вас будут видеть собеседники')}
        autoCapitalize="words"
        autoComplete="name"
        maxLength={40}
      />
      <RegistrationField
        entry={entry}
        field="login"
        label={t('Логин')}
        placeholder={t('Придумайте логин')}
        autoCapitalize="none"
        autoComplete="username"
        maxLength={40}
      >
        <RegistrationAvailability field="login" value={texts.login} disabled={isFixed} blur={entry.blurs.login} />
      </RegistrationField>
      <RegistrationField
        entry={entry}
        field="email"
        label={emailWord[language]}
        keyboardType="email-address"
        autoCapitalize="none"
        autoComplete="email"
        maxLength={254}
      >
        <RegistrationAvailability field="email" value={texts.email} disabled={isFixed} blur={entry.blurs.email} />
      </RegistrationField>
      <SectionText matchIos style={looks.small}>
        {t('Не ошибись. Восстановление доступа если забыли логин/пароль выполняется только через e-mail')}
      </SectionText>
      <RegistrationField
        entry={entry}
        field="password"
        label={t('Пароль')}
        placeholder={t('Пароль: не меньше 12 символов')}
        secureTextEntry={!entry.isPasswordShown}
        autoCapitalize="none"
        autoComplete="new-password"
        maxLength={128}
        onSubmitEditing={() => entry.create()}
      >
        <PasswordEye isShown={entry.isPasswordShown} onPress={entry.togglePassword} />
      </RegistrationField>
      <RegistrationField
        entry={entry}
        field="passwordAgain"
        label={t('Повторите пароль')}
        secureTextEntry={!entry.isPasswordShown}
        autoCapitalize="none"
        autoComplete="new-password"
        maxLength={128}
      >
        <PasswordEye isShown={entry.isPasswordShown} onPress={entry.togglePassword} />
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
        key={entry.legalEdition}
        registration
        compact
        disabled={isFixed}
        onChange={entry.changeConsent}
        onRetry={entry.retryPolicy}
      />
      <FieldIssue text={issues.legal} />
      <FieldIssue text={issues.policy} />
      {policy === undefined && (
        <SectionText matchIos style={looks.small}>
          {t('Проверяем условия регистрации…')}
        </SectionText>
      )}
      {isRussian && <PhoneField entry={entry} />}
      {policy !== undefined && !isOpen && (
        <FieldIssue
          text={
            isRussian && policy
              ? 'Проверка звонком для этого номера пока недоступна.'
              : 'Не удалось проверить условия регистрации. Вернитесь назад и повторите.'
          }
        />
      )}
      {isOpen && (isRussian ? <CallStep entry={entry} /> : <EmailCodeStep entry={entry} compact={compact} />)}
      {isOpen && policy?.emailOnlyRecovery && (
        <SectionText matchIos style={looks.small}>
          {t(sharedKeyText)}
        </SectionText>
      )}
      {/* The notice itself stands above the form, out of sight from down here. */}
      {isRussian && isOpen && <FieldIssue text={entry.notice?.text} />}
      <Button
        registration
        prominent
        disabled={isBusy || entry.isOnCall || !isOpen || (isRussian && !call.token)}
        onPress={() => entry.create()}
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

function PhoneField({ entry }: { entry: AccountEntry }) {
  const hint = `${t('Введите номер с кодом страны')} (+7)`;
  return (
    <>
      <RegistrationSection title={t('Подтверждение телефона')} icon="phone" />
      <RegistrationField
        entry={entry}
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
      {(isForeignPhone(entry.texts.phone) || (entry.policy && !entry.isOpen)) && (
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
            disabled={entry.isBusy || entry.call.isLocked}
            onPress={entry.goOnInEnglish}
          >
            {t('Перейти на английский')}
          </Button>
        </>
      )}
    </>
  );
}

function CallStep({ entry }: { entry: AccountEntry }) {
  const { texts, call, binding } = entry;
  const language = useLanguage();
  return (
    <View style={styles.step}>
      <RegistrationCall
        key={`${call.attempt} ${binding}`}
        login={texts.login}
        phone={texts.phone}
        email={texts.email}
        legal={entry.consent}
        ready={entry.isReadyForCall}
        disabled={entry.isBusy}
        onVerified={call.onVerified}
        onRequestStateChange={call.onRequestStateChange}
        locale={language}
      />
      <FieldIssue text={entry.issues.phoneCode} />
    </View>
  );
}

const looks = themedStyles(() => {
  const { title, small } = registrationAppearance(uiSize, colors);
  return { title, small, mismatch: { ...small, color: colors.errorInk } };
});

const styles = StyleSheet.create({ step: { gap: uiSize(4) } });
