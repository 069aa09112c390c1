import type { UnknownRecord } from '@/basics/record-checks';
import { readInteger, readText } from '../ground/fields';
import { type Mailbox, MailRefused } from '../ground/mail';
import { Refusal } from '../ground/refusal';
import type { Area, Server } from '../ground/server';
import { forAdministrators, noteAction } from '../records/administrators';
import { emailSender, senderMailbox } from '../records/email-sender';
import { readEmail } from '../records/registration-fields';
import { changeSetting, readSetting } from '../records/server-settings';

/** The mailbox that codes come from. Nobody reads its password here. */
export const adminEmail: Area = {
  open(server) {
    const shown = () => {
      const { revision, email } = readSetting(server, emailSender);
      return { revision, email };
    };
    return {
      routes: {
        'GET /api/admin/email-sender': forAdministrators(server, shown),

        'POST /api/admin/email-sender': forAdministrators(
          server,
          ({ body }, caller) => {
            const { email, password } = wantedMailbox(server, body);
            const revision = readInteger(body.revision, 0);
            changeSetting(server, emailSender, { revision, email, sealedPassword: server.secret.seal(password) });
            noteAction(server, caller, 'email-sender');
            return shown();
          },
          {
            // A mailbox that doesn't open never takes the place of one that does.
            async before({ body }) {
              await server.mail.check(wantedMailbox(server, body)).catch(failure => {
                throw failure instanceof MailRefused
                  ? new Refusal(400, 'Почта не приняла вход. Проверьте адрес и пароль приложения.')
                  : new Refusal(400, 'Почтовый сервер сейчас недоступен. Попробуйте позже.');
              });
            },
          },
        ),
      },
    };
  },
};

/** With the address that is known already, its password may stay away. */
function wantedMailbox(server: Server, { email: address, password: typed }: UnknownRecord): Mailbox {
  const email = readEmail(address);
  const held = senderMailbox(server);
  // It is shown in four groups, and copied with the blanks between them.
  const password = typed === undefined ? undefined : readText(typed, 1, 64).replace(/\s/g, '');
  if (password) return { email, password };
  if (held?.email === email) return held;
  throw new Refusal(400, 'Для нового адреса введите его пароль приложения.');
}
