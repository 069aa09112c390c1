import { Pressable, StyleSheet, View } from 'react-native';
import { t } from '@/core/i18n/language';
import { Button } from '@/ui/kit/controls/button';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText, SectionTextInput } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { colors } from '@/ui/theme/themed-styles';
import { FieldIssue } from '../look/notices';
import { SecretField } from '../look/secret-field';
import type { AccountEntry } from './use-account-entry';

type SignInFormProps = {
  entry: AccountEntry;
  compact: boolean;
  /** No profile lies on this device yet: people can also get an account, or have theirs back from a backup. */
  isNewDevice: boolean;
};

export function SignInForm({ entry, compact, isNewDevice }: SignInFormProps) {
  const { texts, issues, isBusy, isPasswordShown } = entry;
  return (
    <>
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
          onChangeText={text => entry.edit('login', text)}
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
          onChange={text => entry.edit('password', text)}
          disabled={isBusy}
          isShown={isPasswordShown}
          autoComplete="current-password"
          maxLength={128}
          onSubmitEditing={entry.signIn}
        />
        <FieldIssue text={issues.password} />
        <Pressable accessibilityRole="button" onPress={entry.togglePassword} style={styles.toggle}>
          <SectionText style={[g.small, { color: colors.blue }]}>
            {t(isPasswordShown ? 'Скрыть пароль' : 'Показать пароль')}
          </SectionText>
        </Pressable>
      </View>
      <Button compact={compact} disabled={isBusy || entry.isOnCall} onPress={entry.signIn}>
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

const styles = StyleSheet.create({
  field: { gap: uiSize(4) },
  toggle: { alignSelf: 'flex-end', minHeight: 44, justifyContent: 'center' },
});
