/*
 * Checks what a mailbox lists and which status it shows, with expected lists written as the first
 * digits of the identifiers.
 */
import { expect, test } from 'vitest';
import { letter } from './letters.fixture';
import { type MailboxFilter, mailboxLetters, mailboxStatus } from './mailbox-list';
import type { SocialLetter } from './social-letter';

/**
 * Letters 2 and 3 share the time 7, so the higher identifier comes first. Letters 4 and 5 never
 * appear, being from the peer and of another mode.
 */
const letters = [
  letter('1', { title: 'For a Rainy day', time: 5 }),
  letter('2', { title: 'For the sea', time: 7, favorite: true }),
  letter('3', { title: 'When it rains', time: 7, recipientOpenedAt: 9 }),
  letter('4', { from: 'peer' }),
  letter('5', { mode: 'together' }),
];

test.each<[MailboxFilter, string, string]>([
  ['all', '', '321'],
  ['all', ' RAIN', '31'],
  ['favorites', '', '2'],
  ['opened', '', '3'],
  ['closed', '', '21'],
])('a mailbox shows the newest first (%s, “%s”)', (filter, query, ids) => {
  const shown = mailboxLetters(letters, 'me', filter, query);
  expect(shown.map(({ id }) => id[0]).join('')).toBe(ids);
});

// The first rows set two marks at once to fix which one wins: a refusal comes before an opening.
test.each<[Partial<SocialLetter>, string]>([
  [{ declinedAt: 5, recipientOpenedAt: 6 }, 'Подарок не принят'],
  [{ from: 'peer', recipientOpenedAt: 6 }, 'Не открыт'],
  [{ from: 'peer', openedAt: 6 }, 'Открыт'],
  [{ secureFailure: 'closed' }, 'Не доставлено'],
  [{ recipientOpenedAt: 6 }, 'Просмотрен ✓✓'],
  [{ status: 'queued' }, 'В пути'],
])('a letter says how far it has come (%#)', (more, status) => {
  expect(mailboxStatus(letter('1', more))).toBe(status);
});
