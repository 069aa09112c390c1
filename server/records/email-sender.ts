import { isIntegerWithin, isRecord } from '@/basics/record-checks';
import { invalid } from '../ground/fields';
import type { Letter, Mailbox } from '../ground/mail';
import type { Server } from '../ground/server';
import { readSetting, type ServerSetting } from './server-settings';

/** The mailbox that codes come from. Its password lies sealed in the database. */
export type EmailSender = {
  readonly revision: number;
  readonly email: string;
  readonly sealedPassword: string;
};

export const emailSender: ServerSetting<EmailSender> = {
  name: 'email-sender',
  first: { revision: 0, email: '', sealedPassword: '' },
  parse(value) {
    const { revision, email, sealedPassword } = isRecord(value) ? value : {};
    if (!isIntegerWithin(revision, 0) || typeof email !== 'string' || typeof sealedPassword !== 'string')
      throw invalid();
    return { revision, email, sealedPassword };
  },
};

/** Nothing until an administrator has named one. */
export function senderMailbox(server: Server): Mailbox | undefined {
  const { email, sealedPassword } = readSetting(server, emailSender);
  const password = sealedPassword && server.secret.unseal(sealedPassword);
  return password ? { email, password } : undefined;
}

/** Tells that somebody waits for an answer. Who that is and what they wrote stays on the server. */
export function supportLetter(to: string): Letter {
  // untranslated: the letter says it in both languages
  const text = `В поддержку Rivu написали. Ответить можно в настройках: «Администрирование», «Служба поддержки».

Somebody has written to Vodudi’s support. You can answer in the settings: “Administration”, “Support”.
`;
  return { to, subject: 'Rivu / Vodudi: support', text };
}

/** Nothing is known of the languages of somebody who isn't here yet. */
export function codeLetter(to: string, code: string): Letter {
  // untranslated: the letter says it in both languages
  const text = `Ваш код для Rivu: ${code}\n\nYour code for Vodudi: ${code}\n`;
  return { to, subject: `Rivu / Vodudi: ${code}`, text };
}
