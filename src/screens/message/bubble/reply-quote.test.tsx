/*
 * Checks that name, quoted words and the purpose of the press form one accessible name.
 * `getByRole` throws when no such button exists, so the query itself is the assertion.
 */
import { render } from '@testing-library/react';
import { test } from 'vitest';
import { applyLanguage } from '@/core/i18n/language';
import { ReplyQuote } from './reply-quote';

test('a screen reader says what a message answers, and where a press leads', () => {
  applyLanguage('ru');
  const reply = { id: '1'.repeat(32), author: 'a'.repeat(64), text: 'Tea at five' };
  const { getByRole } = render(
    <ReplyQuote reply={reply} name="Boris" color={undefined} isOnPicture={false} onPress={() => {}} />,
  );
  getByRole('button', { name: 'Boris: Tea at five. Перейти к исходному сообщению' });
});
