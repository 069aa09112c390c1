/*
 * Draws the sign-in page and sends login and password to the server. What is typed, whether a task
 * runs and whether the password is readable all live in the shared `entry`, so this component can
 * go away without losing them. The button and the keyboard's submit both lead to `enter`, which
 * checks the fields before it hands the request to `entry.run`.
 */
import { Pressable, StyleSheet, View } from 'react-native';
import { signIn } from '@/account/session/sign-in';
import { t } from '@/core/i18n/language';
import { Button } from '@/ui/kit/controls/button';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText, SectionTextInput } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors } from '@/ui/theme/themed-styles';
import { FieldIssue, NoticeLine } from '../look/notices';
import { SecretField } from '../look/secret-field';
import { signInIssues } from './form-rules';
import type { AccountEntry } from './use-account-entry';
import { useFormCheck } from './use-form-check';

type SignInFormProps = {
  entry: AccountEntry;
  compact: boolean;
  /** No profile lies on this device yet: people can also get an account, or have theirs back from a backup. */
  isNewDevice: boolean;
};

export function SignInForm({ entry, compact, isNewDevice }: SignInFormProps) {
  // The login typed here is still there on the other pages, while `leaveTo` empties the password.
  // The other way round, a registration that meets an existing account comes here with the login
  // filled in and the password empty.
  const { texts, change, isBusy, isPasswordShown } = entry;
  const { issues, notice, passes } = useFormCheck(() => signInIssues(texts), entry);
  const enter = () => {
    // Repeats the conditions of the disabled button, since the keyboard's submit doesn't pass
    // through it. `passes` stands last, so the fields aren't checked while a task or a call is
    // going on.
    if (isBusy || entry.isOnCall || !passes('login')) return;
    // Shares its busy state with all pages of the entry, and a failure goes to the entry's notice.
    entry.run(async () => {
      await signIn(texts.login, texts.password);
      // Reached only after a successful sign-in: it empties the password and reports the changed
      // session. After a failure the typed password stays, so that it can be corrected.
      entry.finish();
    });
  };
  // While the sign-in runs, the fields and the ways to other pages are disabled, so the texts on
  // the screen remain those that were sent. The password toggle stays usable, as it changes
  // nothing but the display. A call disables only the sign-in button; the other pages can still be
  // opened.
  return (
    <>
      <NoticeLine notice={notice} />
      <SectionText accessibilityRole="header" style={g.title}>
        {t('Вход в аккаунт')}
      </SectionText>
      <SectionText style={g.body}>{t('Этот вход для тех, кто уже создал логин и пароль в «RUVI».')}</SectionText>
      <View style={styles.field}>
        <SectionTextInput
          accessibilityLabel={t('Логин')}
          placeholder={t('Ваш логин')}
          placeholderTextColor={colors.muted}
          value={texts.login}
          onChangeText={text => change({ login: text })}
          editable={!isBusy}
          autoCapitalize="none"
          autoCorrect={false}
          autoComplete="username"
          maxLength={40}
          style={g.input}
        />
        <FieldIssue text={issues.login} />
      </View>
      <View style={styles.field}>
        <SecretField
          label={t('Пароль')}
          placeholder={t('Пароль')}
          value={texts.password}
          onChange={text => change({ password: text })}
          disabled={isBusy}
          isShown={isPasswordShown}
          autoComplete="current-password"
          maxLength={128}
          onSubmitEditing={enter}
        />
        <FieldIssue text={issues.password} />
        <Pressable accessibilityRole="button" onPress={entry.togglePassword} style={styles.toggle}>
          <SectionText style={[g.small, { color: colors.blue }]}>
            {t(isPasswordShown ? 'Скрыть пароль' : 'Показать пароль')}
          </SectionText>
        </Pressable>
      </View>
      <Button compact={compact} disabled={isBusy || entry.isOnCall} onPress={enter}>
        {t(isBusy ? 'Подождите…' : 'Войти')}
      </Button>
      <Button compact={compact} secondary disabled={isBusy} onPress={() => entry.leaveTo('forgot')}>
        {t('Забыли пароль')}
      </Button>
      {isNewDevice && (
        <Button compact={compact} secondary disabled={isBusy} onPress={() => entry.leaveTo('create')}>
          {t('У меня ещё нет аккаунта')}
        </Button>
      )}
      <SectionText style={g.small}>
        {t(
          'Вход выполняется через наш сервер. Старые контакты вернутся, только если вы успели сохранить их в аккаунте.',
        )}
      </SectionText>
      {isNewDevice && (
        <SectionText style={g.small}>
          {t(
            'Личные чаты вернёт только резервная копия. Восстановите её до входа: потом на этом устройстве это не получится.',
          )}
        </SectionText>
      )}
      <Button compact={compact} secondary disabled={isBusy} onPress={entry.goBack}>
        {t('Назад')}
      </Button>
    </>
  );
}

/**
 * The toggle's minimum height is a plain number, unlike the gaps: it stays the same whatever
 * `uiSize` makes of the rest.
 */
const styles = StyleSheet.create({
  field: { gap: uiSize(4) },
  toggle: { alignSelf: 'flex-end', minHeight: 44, justifyContent: 'center' },
});
