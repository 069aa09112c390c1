/*
 * Edits the mailbox that sends the codes, through the shared editor. Replies to both the read and
 * the write pass through `readSender`, which checks them and always starts with an empty password.
 * What is typed therefore lives only in the draft, and is taken out of it as soon as a write
 * begins.
 */
import { isIntegerWithin, isRecord } from '@/basics/record-checks';
import { wrongReply } from '@/basics/wrong-reply';
import { t } from '@/core/i18n/language';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import { AdminField } from '../form/fields';
import { AdminEditor } from '../form/record-editor';
import type { AdminSectionProps } from '../section-props';
import { adminSettingTitles } from './titles';

/** `password` is what the administrator has just typed: the server never tells the one that it has. */
type AdminEmailSender = { revision: number; email: string; password: string };

/** From which mailbox people get their codes. */
export function EmailSenderSettings({ client, ...ways }: AdminSectionProps) {
  // Returns the record as the server has stored it, with its new revision, and not the draft that
  // was sent.
  const write = async (draft: AdminEmailSender) => {
    // Taken out before the draft is cleared: the body below needs the typed password, and reading
    // it from the draft afterwards would give an empty one.
    const { revision, email, password } = draft;
    // It is sent once, and forgotten whatever comes of it.
    draft.password = '';
    // Spaces around the address are cut off, but the password goes as typed. If it is empty, the
    // body has no such key at all, which differs from sending an empty string: the administrator
    // can change the address field without stating a password.
    const body = { revision, email: email.trim(), ...(password !== '' && { password }) };
    return readSender(await client.updateAdminEmailSender(body));
  };
  return (
    <AdminEditor
      {...ways}
      title={adminSettingTitles.email}
      read={async () => readSender(await client.getAdminEmailSender())}
      write={write}
    >
      {(draft, edit) => (
        <>
          <AdminField
            label="E-mail отправителя"
            value={draft.email}
            limit={254}
            onChange={email => edit({ ...draft, email })}
          />
          <AdminField
            secret
            label="Пароль приложения Google"
            value={draft.password}
            limit={64}
            onChange={password => edit({ ...draft, password })}
          />
          <SectionText style={g.small}>
            {t(
              'Отправка через Gmail. Для нового адреса введите его пароль приложения Google из 16 символов. Сохранённый пароль не показывается; для прежнего адреса поле можно оставить пустым.',
            )}
          </SectionText>
          <SectionText style={g.small}>
            {t('На этот же адрес приходит письмо, когда кто-то пишет в поддержку.')}
          </SectionText>
          <SectionText style={g.small}>
            {t(
              'Сначала проверим подключение. При ошибке продолжат действовать прежние настройки. Проверка подключения не подтверждает доставку во входящие.',
            )}
          </SectionText>
        </>
      )}
    </AdminEditor>
  );
}

/**
 * A reply that isn't a record is treated as an empty one, so it fails the same check as a reply
 * with missing fields. Revision 0 is valid; a negative one or an address that isn't a string
 * throws.
 */
function readSender(reply: unknown): AdminEmailSender {
  const { revision, email }: Record<string, unknown> = isRecord(reply) ? reply : {};
  if (!isIntegerWithin(revision, 0) || typeof email !== 'string') throw wrongReply();
  return { revision, email, password: '' };
}
