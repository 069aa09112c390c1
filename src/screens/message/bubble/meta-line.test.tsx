/*
 * Checks the label of an own message with an empty recipient list: though its status is
 * "delivered", it counts as merely received by the server until `deliveredTo` or `readAt` says
 * more.
 */
import { render, screen } from '@testing-library/react';
import { expect, test } from 'vitest';
import { applyLanguage } from '@/core/i18n/language';
import type { AnyMessage } from '@/model/messages/message-records';
import { MessageState } from './meta-line';

test.each([
  ['Получено сервером, не доставлено', {}],
  ['Доставлено, не прочитано', { deliveredTo: ['boris'] }],
  ['Прочитано', { readAt: 5 }],
])('a message from before anybody joined: %s', (label, more) => {
  // The expected labels are Russian, so the language must be set before rendering.
  applyLanguage('ru');
  const message = { id: '1', from: 'me', text: 'Hi', time: 1, status: 'delivered', recipients: [], ...more };
  render(<MessageState message={message as AnyMessage} album={undefined} size={size => size} />);
  expect(screen.getByRole('img', { name: label })).toBeTruthy();
});
