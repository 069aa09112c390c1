/*
 * Asks for the name of an account and then deletes it on the server. The typed text unlocks the
 * button, the task locks the page while the request runs, and its outcome is either `onDeleted` or
 * a notice at the bottom.
 */
import { useState } from 'react';
import { t } from '@/core/i18n/language';
import type { ServerClient } from '@/net/api/client/server-client';
import { Button } from '@/ui/kit/controls/button';
import { useNotice, useTask } from '@/ui/kit/hooks/use-task';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { useAdminBack } from '../form/back-action';
import { AdminField } from '../form/fields';
import { AdminFailure, AdminPageHead } from '../form/page-parts';
import type { BackSlot } from '../section-props';
import { type AdminUser, accountName } from './user-list';

type UserDeletionProps = {
  client: ServerClient;
  user: AdminUser;
  onBack: () => void;
  onDeleted: () => void;
  backRef: BackSlot;
};

/** Deletes an account once its name was typed letter by letter. */
export function UserDeletion({ client, user, onBack, onDeleted, backRef }: UserDeletionProps) {
  const [typed, setTyped] = useState('');
  const { isBusy, run } = useTask();
  const [notice, say] = useNotice();
  // Text in the field counts as unsaved work for the way back, and a running deletion as busy.
  const leave = useAdminBack(backRef, onBack, { dirty: typed !== '', busy: isBusy });
  // The login, or the beginning of the key if there is none. The same value is shown and compared,
  // so what has to be typed is always on the page.
  const name = accountName(user);
  const remove = () =>
    run(async () => {
      // A failure here goes to `say`, and `onDeleted` isn't reached. The typed text stays, so the
      // deletion can be tried again.
      await client.adminDeleteUser(user.publicKey, user.login);
      onDeleted();
    }, say);
  // The comparison is exact, without trimming or changing capitals: for 'vera' neither 'Vera' nor
  // 'vera ' unlocks the button.
  return (
    <>
      <AdminPageHead title="Пользователи" busy={isBusy} onLeave={leave} />
      <SectionText selectable style={g.heading}>
        {name}
      </SectionText>
      <SectionText style={g.body}>
        {t(
          'Аккаунт и доступ к серверу будут удалены. Личные связи и ожидающие личные сообщения будут очищены. Переписка с ним исчезнет и у его контактов. Сохранённые копии на устройствах удалить удалённо нельзя.',
        )}
      </SectionText>
      <SectionText style={g.small}>
        {t(
          'Из общих чатов пользователь будет исключён. При необходимости права администратора перейдут старейшему участнику. История остальных участников сохранится на обычный срок.',
        )}
      </SectionText>
      <AdminField
        label={user.login ? 'Для подтверждения введите логин' : 'Для подтверждения введите начало ключа'}
        value={typed}
        onChange={setTyped}
        disabled={isBusy}
      />
      <Button danger disabled={isBusy || typed !== name} onPress={remove}>
        {t('Удалить аккаунт навсегда')}
      </Button>
      <AdminFailure key={notice?.id} text={notice?.text ?? ''} />
    </>
  );
}
