/*
 * Draws the password recovery form, while `usePasswordRecovery` holds the entered values, the
 * requests and the rules for the buttons. The e-mail field and its button come first; once a code
 * was requested, `AfterLetter` adds the code, the recovery key where it is needed, and the new
 * password. The parts share one `recovery` object, so a change made in one is seen by the others.
 * The only state kept here is whether a secret is shown.
 */
import { useState } from 'react';
import { View } from 'react-native';
import { language, t } from '@/core/i18n/language';
import { Button } from '@/ui/kit/controls/button';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText, SectionTextInput } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors } from '@/ui/theme/themed-styles';
import { CodeField } from '../look/code-field';
import { emailWord } from '../look/email-word';
import { RevealedNotice } from '../look/notices';
import { besideEye, PasswordEye } from '../look/password-eye';
import { SecretField, type SecretFieldProps } from '../look/secret-field';
import { usePasswordRecovery } from './use-password-recovery';

/** A new password for somebody who forgot theirs or wants another one. */
export function PasswordRecovery({ disabled = false }: { disabled?: boolean }) {
  // `disabled` reaches the form through the hook's `canSend`, `canAccept` and `canSave`, so it
  // stops the buttons. The e-mail field follows `isBusy` alone.
  const recovery = usePasswordRecovery(disabled);
  // `secondsLeft` also picks the label of the send button: at 30 it counts down with that number,
  // at 0 the first wording returns. `canSend` asks for the same zero.
  const { secondsLeft, isBusy } = recovery;
  return (
    <View style={{ gap: uiSize(14) }}>
      <SectionText style={g.body}>
        {t('Введите e-mail, указанный при регистрации. Мы отправим код для восстановления пароля.')}
      </SectionText>
      <SectionTextInput
        accessibilityLabel={t('E-mail для восстановления')}
        placeholder={emailWord[language()]}
        placeholderTextColor={colors.muted}
        value={recovery.email}
        onChangeText={recovery.changeEmail}
        editable={!isBusy}
        keyboardType="email-address"
        autoComplete="email"
        autoCapitalize="none"
        autoCorrect={false}
        maxLength={254}
        style={g.input}
      />
      <Button secondary disabled={!recovery.canSend} onPress={recovery.send}>
        {secondsLeft ? t('Повторить через {0} с', [secondsLeft]) : t('Получить код на e-mail')}
      </Button>
      {recovery.isCodeSent ? <AfterLetter recovery={recovery} /> : <RevealedNotice notice={recovery.notice} />}
      <SectionText style={g.small}>
        {t(
          'Для старых аккаунтов без подтверждённой почты и ключа восстановления этот способ пока недоступен. Сохраните открытый профиль или используйте свою резервную копию.',
        )}
      </SectionText>
    </View>
  );
}

/**
 * Mounted only while the hook has a request id, so editing the e-mail, which empties the id, takes
 * these fields away. What was typed as password or key lives in the hook and survives that. The
 * general notice moves from the parent to a place above the save button, so it is shown once. The
 * password may be typed before the code is accepted; only saving waits for it.
 */
function AfterLetter({ recovery }: { recovery: ReturnType<typeof usePasswordRecovery> }) {
  // Once `verified` is set, the code field and its button are locked, so an accepted code isn't
  // submitted again. A new request or an edited e-mail unlocks them.
  const { verified, isBusy } = recovery;
  return (
    <>
      <SectionText accessibilityLiveRegion="polite" style={g.small}>
        {t(
          'Если для этого e-mail настроено восстановление, письмо придёт в течение нескольких минут. Проверьте папку «Спам».',
        )}
      </SectionText>
      <CodeField
        code={recovery.code}
        onChange={recovery.changeCode}
        onSubmit={recovery.accept}
        disabled={isBusy || !!verified}
        autoFocus
      />
      <Button compact secondary disabled={!recovery.canAccept} onPress={recovery.accept}>
        {t(verified ? 'Код принят' : 'Принять код')}
      </Button>
      <RevealedNotice notice={recovery.codeNotice} />
      {verified && (
        <SectionText accessibilityLiveRegion="polite" style={g.good}>
          {t('E-mail подтверждён.')}
        </SectionText>
      )}
      <RecoveryKeyField recovery={recovery} />
      <SecretFieldWithEye
        label={t('Новый пароль')}
        placeholder={t('Пароль: не меньше 12 символов')}
        value={recovery.password}
        onChange={recovery.setPassword}
        disabled={isBusy}
        autoComplete="new-password"
        maxLength={128}
      />
      <SectionText style={g.small}>
        {t(
          'На других устройствах потребуется войти с новым паролем. Переписка, которой нет на этом устройстве или в вашей копии, не восстановится.',
        )}
      </SectionText>
      <RevealedNotice notice={recovery.notice} />
      <Button disabled={!recovery.canSave} onPress={recovery.save}>
        {t(isBusy ? 'Подождите…' : 'Сохранить новый пароль')}
      </Button>
    </>
  );
}

/** Asked for only when neither the server nor this device holds the key. */
function RecoveryKeyField({ recovery }: { recovery: ReturnType<typeof usePasswordRecovery> }) {
  // The order of the tests below decides what the person reads. They follow the same sources as
  // `knowsKey` in the hook, so whenever no field is shown after verification, saving doesn't wait
  // for a typed key.
  const { verified, hasDeviceKey } = recovery;
  // Tested first: if the verification brought a root, the code is enough, even where this device
  // has a key as well.
  if (verified?.emailRecoveryRoot) {
    return (
      <SectionText style={g.small}>
        {t('Для восстановления достаточно кода из e-mail. Придумайте новый пароль.')}
      </SectionText>
    );
  }
  // Tested before `verified`, so this is said even before the code is accepted.
  if (hasDeviceKey) {
    return (
      <SectionText style={g.small}>
        {t('Ключи этого аккаунта сохранены на устройстве. Отдельный ключ восстановления вводить не нужно.')}
      </SectionText>
    );
  }
  // Before verification it isn't known whether a root will come with it, so nobody is asked for a
  // key that may prove needless.
  if (!verified) return null;
  return (
    <>
      <SecretFieldWithEye
        label={t('Ключ восстановления')}
        placeholder="RIVU-…"
        value={recovery.recoveryKey}
        onChange={recovery.setRecoveryKey}
        disabled={recovery.isBusy}
        maxLength={120}
        autoFocus
      />
      <SectionText style={g.small}>
        {t(
          'Введите ключ, сохранённый при регистрации. Без него и открытого аккаунта прежние зашифрованные данные восстановить нельзя.',
        )}
      </SectionText>
    </>
  );
}

/** For a secret that is typed once: it can be looked at. */
function SecretFieldWithEye(props: SecretFieldProps) {
  // Each field has its own state, so revealing the key leaves the password hidden. A field that is
  // mounted anew starts hidden.
  const [isShown, setShown] = useState(false);
  return (
    <View>
      <SecretField {...props} isShown={isShown} style={besideEye} />
      <PasswordEye isShown={isShown} onPress={() => setShown(!isShown)} />
    </View>
  );
}
