/*
 * Asks for a letter with a code and, once one was sent, takes the code and has it accepted. The
 * component keeps no state of its own: what it shows and what it calls comes from `form`. Both
 * handlers work through `run` of the entry, and `isBusy` of the same entry disables the controls.
 * The field for the code appears when `isSent` is true and is locked as soon as `token` isn't
 * empty.
 */
import { StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { keyboard } from '@/platform/keyboard';
import { Button } from '@/ui/kit/controls/button';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { CodeField } from '../look/code-field';
import { FieldIssue } from '../look/notices';
import type { RegistrationState } from './use-registration-form';

type EmailCodeStepProps = { form: RegistrationState; compact: boolean };

/** Proves the address of the registration form by the code of a letter. */
export function EmailCodeStep({ form, compact }: EmailCodeStepProps) {
  const { isBusy, run } = form.entry;
  const { consent, letter, notice, issues } = form;
  const { secondsLeft, isSent, token, canAccept } = letter;
  const sendCode = () => {
    // The order matters: `form.passes('email')` is asked only when nothing is running and no
    // seconds are left. With 1 second left the press still ends here; with 0 the letter can go out
    // again.
    if (isBusy || secondsLeft || !form.passes('email')) return;
    keyboard.dismiss();
    // `consent.given` is read when the inner callback is called, not at the press.
    run(() => consent.require(() => letter.send(consent.given)));
  };
  const acceptCode = () => {
    // The field's `onSubmit` comes here without passing the button, so the button's `disabled`
    // alone wouldn't hold back a code that `canAccept` refuses.
    if (canAccept) run(letter.accept);
  };
  const ask = isSent ? t('Отправить код повторно') : t('Получить код на e-mail');
  return (
    <View style={styles.step}>
      <Button secondary compact={compact} disabled={isBusy || secondsLeft > 0} onPress={sendCode}>
        {secondsLeft ? t('Повторить через {0} с', [secondsLeft]) : ask}
      </Button>
      <FieldIssue text={notice?.text} />
      {!isSent && <FieldIssue text={issues.emailCode} />}
      {isSent && (
        <>
          <SectionText accessibilityLiveRegion="polite" style={g.small}>
            {t('Код отправлен на e-mail. Он действует 10 минут. Проверьте также папку «Спам».')}
          </SectionText>
          <CodeField
            code={letter.code}
            onChange={letter.type}
            onSubmit={acceptCode}
            disabled={isBusy || token !== ''}
            autoFocus={secondsLeft > 0}
          />
          <FieldIssue text={issues.emailCode} />
          <FieldIssue text={letter.failure} />
          <View style={styles.start}>
            <Button secondary compact disabled={isBusy || !canAccept} onPress={acceptCode}>
              {t(token ? 'Код принят' : 'Принять код')}
            </Button>
          </View>
          {token !== '' && (
            <SectionText accessibilityLiveRegion="polite" style={g.good}>
              {t('E-mail подтверждён.')}
            </SectionText>
          )}
        </>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  step: { gap: uiSize(10) },
  start: { alignItems: 'flex-start' },
});
