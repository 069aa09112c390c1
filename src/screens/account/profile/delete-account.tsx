/*
 * Takes the user from a plain button through a warning to a password field, and deletes the
 * account with that password. The task runs in the page's `run`, so the rest of the page is
 * blocked meanwhile, but its failures go to a notice of this component's own. Cancelling or going
 * back returns to the button from either step, except while the deletion is under way.
 */
import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { deleteOwnAccount } from '@/account/session/deletion';
import { t } from '@/core/i18n/language';
import { Button } from '@/ui/kit/controls/button';
import { type RunTask, useNotice } from '@/ui/kit/hooks/use-task';
import { RevealedPart } from '@/ui/kit/pages/page';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useBackRequest } from '@/ui/kit/windows/back-request';
import { colors } from '@/ui/theme/themed-styles';
import { RevealedNotice } from '../look/notices';
import { SecretField } from '../look/secret-field';

type DeleteAccountProps = {
  /** Of the page around: nobody may sign out while the account is being deleted, or the profile's data would stay. */
  run: RunTask;
  /**
   * Set by the page for a call or for any task of its own, this one included. It blocks going
   * forward, while cancelling stays possible.
   */
  disabled?: boolean;
};

/** Deletes the signed-in account, after two questions and its password. */
export function DeleteAccount({ run, disabled = false }: DeleteAccountProps) {
  const [step, setStep] = useState<'closed' | 'warned' | 'password'>('closed');
  const [password, setPassword] = useState('');
  // Kept apart from `disabled`, which cannot tell this deletion from another task: it changes the
  // button's label and locks the field, cancelling and going back.
  const [isDeleting, setDeleting] = useState(false);
  const [notice, say] = useNotice();

  const remove = () =>
    run(async () => {
      // Set inside the task, so that nothing looks like a deletion if `run` does not start it.
      setDeleting(true);
      try {
        // The app then shows its signed-out page: until it does, nothing here may be pressed.
        await deleteOwnAccount(password);
      } catch (error) {
        // Only a failure unlocks the form; after a success it stays locked. The password is kept,
        // so trying again needs no retyping.
        setDeleting(false);
        // Thrown on so that `run` learns of the failure and its message reaches the notice;
        // swallowed here, the user would see the form unlock without a reason.
        throw error;
      }
    }, say);
  // Forgets the password and the last failure as well, since this component stays mounted when
  // closed and would otherwise show both at the next opening.
  const cancel = () => {
    setStep('closed');
    setPassword('');
    say('');
  };
  // Listens only while the questions are open, and ignores the request while the account is being
  // deleted.
  useBackRequest(step !== 'closed', () => isDeleting || cancel());

  if (step === 'closed') {
    return (
      <View style={[styles.block, { borderTopColor: colors.line }]}>
        <Button compact danger disabled={disabled} onPress={() => setStep('warned')}>
          {t('Удалить аккаунт')}
        </Button>
      </View>
    );
  }
  // The key differs for each step, so React mounts the revealed part anew when the password is
  // asked for. The password and the notice survive this because their state lives in the component
  // around it.
  return (
    <RevealedPart key={step} style={[styles.block, { borderTopColor: colors.line }]}>
      <SectionText accessibilityRole="header" style={g.heading}>
        {t('Удалить аккаунт навсегда?')}
      </SectionText>
      <SectionText style={g.body}>
        {t(
          'Вы потеряете аккаунт, контакты, переписку и вложения на этом устройстве. Переписка с вами исчезнет и у ваших контактов. Сервер удалит данные аккаунта и ожидающий доставки контент. Ваши сообщения в общих чатах также будут удалены; участники получат обновление при подключении.',
        )}
      </SectionText>
      <SectionText style={g.small}>
        {t(
          'Удаление не стирает скачанные файлы, снимки экрана и внешние копии. Старые устройства и резервные архивы не очищаются удалённо. Обращения, уже отправленные на почту поддержки, удаляются по запросу оператору.',
        )}
      </SectionText>
      <SectionText style={g.small}>
        {t(
          'Подтверждения согласий хранятся отдельно 1095 дней после удаления аккаунта для защиты прав. Содержимое переписки в них не входит.',
        )}
      </SectionText>
      {step === 'warned' ? (
        <Button compact danger disabled={disabled} onPress={() => setStep('password')}>
          {t('Продолжить удаление')}
        </Button>
      ) : (
        <>
          <SectionText style={g.body}>{t('Для подтверждения удаления текущего аккаунта введите пароль.')}</SectionText>
          <SecretField
            label={t('Пароль для удаления')}
            value={password}
            onChange={setPassword}
            disabled={isDeleting}
            autoComplete="current-password"
            maxLength={128}
          />
          <Button compact danger disabled={isDeleting || disabled || !password} onPress={() => void remove()}>
            {t(isDeleting ? 'Удаляем аккаунт…' : 'Удалить безвозвратно')}
          </Button>
        </>
      )}
      <RevealedNotice notice={notice} />
      <Button compact secondary disabled={isDeleting} onPress={cancel}>
        {t('Отмена')}
      </Button>
    </RevealedPart>
  );
}

const styles = StyleSheet.create({
  block: { borderTopWidth: StyleSheet.hairlineWidth, marginTop: uiSize(6), paddingTop: uiSize(16), gap: uiSize(10) },
});
