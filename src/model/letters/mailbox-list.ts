import { compareTexts } from '@/basics/text-order';
import { mailboxOpened, type SocialLetter } from './social-letter';

/** The filters of a mailbox. Their names are in Russian. */
export const mailboxFilters = {
  all: { name: 'Все', shows: () => true },
  favorites: { name: 'Избранное', shows: ({ favorite }) => favorite === true },
  opened: { name: 'Открыты', shows: mailboxOpened },
  closed: { name: 'Не открыты', shows: letter => !mailboxOpened(letter) },
} satisfies { [filter: string]: { name: string; shows: (letter: SocialLetter) => boolean } };

export type MailboxFilter = keyof typeof mailboxFilters;

/** What a mailbox shows of one side, newest first. `query` is looked for in the titles. */
export function mailboxLetters(
  letters: readonly SocialLetter[],
  from: SocialLetter['from'],
  filter: MailboxFilter,
  query = '',
  mode: SocialLetter['mode'] = 'support',
): SocialLetter[] {
  const wanted = query.trim().toLowerCase();
  const isShown = (letter: SocialLetter) =>
    letter.mode === mode &&
    letter.from === from &&
    mailboxFilters[filter].shows(letter) &&
    letter.title.toLowerCase().includes(wanted);
  return letters.filter(isShown).sort((one, other) => other.time - one.time || compareTexts(other.id, one.id));
}

/** How far a letter has come, in Russian. */
export function mailboxStatus(letter: SocialLetter): string {
  const { declinedAt, from, openedAt, secureFailure, recipientOpenedAt, status } = letter;
  if (declinedAt !== undefined) return 'Подарок не принят';
  if (from === 'peer') return openedAt === undefined ? 'Не открыт' : 'Открыт';
  if (secureFailure) return 'Не доставлено';
  if (recipientOpenedAt !== undefined) return 'Просмотрен ✓✓';
  return { pending: 'Ожидает отправки', queued: 'В пути', delivered: 'Доставлен' }[status];
}
