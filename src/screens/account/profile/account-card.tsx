/*
 * Draws the signed-in account and switches between three views of it: the card, the password
 * change that replaces it, and the card of a deleted account with the backup below. Sharing the
 * key, signing out and deleting run through one `run`, so its `isBusy` blocks the others while one
 * of them works. Sharing the key and signing out report to the notice in the card; deletion keeps
 * its own. An active call disables these actions as well.
 */
import { useState } from 'react';
import { View } from 'react-native';
import { signOutAccount } from '@/account/session/sign-out';
import { useBackupStatus } from '@/account/vault/account-backup';
import type { AccountRecord } from '@/account/vault/account-record';
import { t } from '@/core/i18n/language';
import { useHub } from '@/screens/shell/messenger-context';
import { Button } from '@/ui/kit/controls/button';
import { useNotice, useTask } from '@/ui/kit/hooks/use-task';
import { RevealedPart } from '@/ui/kit/pages/page';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useBackRequest } from '@/ui/kit/windows/back-request';
import { NoticeLine } from '../look/notices';
import { ProfileBackup } from './backup-card';
import { DeleteAccount } from './delete-account';
import { PasswordRecovery } from './password-recovery';
import { SharedKey } from './shared-key';

type AccountCardProps = { account: AccountRecord; compact?: boolean };

/** The signed-in account: its password, signing out, deletion. */
export function AccountCard({ account, compact = false }: AccountCardProps) {
  const backupStatus = useBackupStatus();
  // Without a hub both selectors give false: no call is assumed, and the account counts as not
  // deleted.
  const isOnCall = useHub(hub => hub?.calls.active !== undefined);
  const isDeleted = useHub(hub => hub?.server === 'deleted');
  const [isChangingPassword, setChangingPassword] = useState(false);
  // Registered only while the password page is open, so that going back closes that page first.
  useBackRequest(isChangingPassword, () => setChangingPassword(false));
  const [isLeaving, setLeaving] = useState(false);
  const [notice, say] = useNotice();
  // Passed down to the parts below instead of each having its own: a second `useTask` would not
  // know that this one is busy, and somebody could sign out in the middle of a deletion.
  const { isBusy, run } = useTask();
  // While a task is running the handler does nothing, and the question stays open until the task
  // ends.
  useBackRequest(isLeaving, () => isBusy || setLeaving(false));

  // This return has to stay below all the hooks, since React needs them called in the same order
  // on each render. It takes the whole card off the screen, so what was typed or opened in the
  // card's parts is gone after coming back.
  if (isChangingPassword) {
    return (
      <View style={{ gap: uiSize(14) }}>
        <SectionText accessibilityRole="header" style={g.heading}>
          {t('Изменить пароль')}
        </SectionText>
        <PasswordRecovery disabled={isOnCall} />
        <Button compact={compact} secondary onPress={() => setChangingPassword(false)}>
          {t('Назад')}
        </Button>
      </View>
    );
  }
  // For the login “vera” this reads “Ваш аккаунт: vera”; a deleted account is no longer named.
  const heading = isDeleted ? t('Ваш аккаунт удалён') : `${t('Ваш аккаунт:')} ${account.login}`;
  // For a deleted account the texts on signing in, the password change and the shared key are left
  // out, while signing out stays and warns that the chats here will not open again. The password
  // change also needs a recovery key in the record. Cancelling the question is possible during a
  // call, but not during a task.
  const card = (
    <View style={[g.card, compact && { padding: uiSize(16), gap: uiSize(8) }]}>
      <SectionText accessibilityRole="header" style={g.heading}>
        {heading}
      </SectionText>
      {isDeleted ? (
        <SectionText style={g.small}>
          {t('Переписка осталась на этом устройстве. Чтобы не потерять её, создайте резервную копию.')}
        </SectionText>
      ) : (
        <>
          <SectionText style={g.small}>
            {t(
              'Для входа на этом устройстве используйте свой логин и пароль. Сохранённые в аккаунте контакты вернутся.',
            )}
          </SectionText>
          <SectionText style={g.small}>{t('Фото и переписка остаются только на устройстве.')}</SectionText>
          {backupStatus !== '' && <SectionText style={g.small}>{backupStatus}</SectionText>}
          {account.recoveryKey !== undefined && (
            <Button compact={compact} secondary disabled={isOnCall} onPress={() => setChangingPassword(true)}>
              {t('Изменить пароль')}
            </Button>
          )}
          <SharedKey account={account} compact={compact} disabled={isBusy || isOnCall} run={run} say={say} />
        </>
      )}
      <NoticeLine notice={notice} />
      {isLeaving ? (
        <RevealedPart style={{ gap: uiSize(10) }}>
          <SectionText accessibilityRole="header" style={g.heading}>
            {t('Выйти из профиля?')}
          </SectionText>
          <SectionText style={g.body}>
            {t(
              isDeleted
                ? 'Вернуться в этот профиль нельзя: переписка на этом устройстве больше не откроется. Сначала сохраните резервную копию.'
                : 'Для возвращения понадобится пароль аккаунта. Контакты и переписка останутся на этом устройстве и откроются после входа в тот же аккаунт. Если забыли пароль, сначала восстановите его через e-mail и ключ восстановления.',
            )}
          </SectionText>
          <Button compact={compact} danger disabled={isBusy || isOnCall} onPress={() => void run(signOutAccount, say)}>
            {t('Выйти')}
          </Button>
          <Button compact={compact} secondary disabled={isBusy} onPress={() => setLeaving(false)}>
            {t('Отмена')}
          </Button>
        </RevealedPart>
      ) : (
        <Button compact={compact} secondary disabled={isOnCall} onPress={() => setLeaving(true)}>
          {t('Выйти из профиля')}
        </Button>
      )}
      {isOnCall && <SectionText style={g.small}>{t('Сначала завершите разговор.')}</SectionText>}
      <DeleteAccount run={run} disabled={isBusy || isOnCall} />
    </View>
  );
  // A deleted account leaves its chats on this device only, and the card advises a backup, so the
  // means to make one follows directly.
  if (!isDeleted) return card;
  return (
    <>
      {card}
      <ProfileBackup />
    </>
  );
}
