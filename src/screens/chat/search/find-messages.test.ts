/*
 * Checks what a chat search finds, and in which order.
 */
import { expect, test } from 'vitest';
import type { ChatMessage } from '@/model/messages/message-records';
import { findChatMessages } from './find-messages';

const message = (id: string, text: string, rest: Partial<ChatMessage> = {}): ChatMessage => ({
  id,
  from: 'me',
  text,
  time: 1,
  status: 'sent',
  ...rest,
});
const messages = [
  message('late', 'Ёлка  уже стоит', { time: 9 }),
  message('b', 'елка'),
  message('a', 'ЁЛКА'),
  message('gone', 'ёлка', { deleted: true }),
  message('failed', 'ёлка', { secureFailure: 'removed' }),
  message('photo', '', { attachment: { name: 'ёлка.jpg' } as never, time: 3 }),
  message('contact', 'Контакт', { sharedContact: { name: 'Инна Ёлка', publicKey: '' }, time: 4 }),
  message('game', 'Договор\n\n[RIVU:AGREEMENT:1]{"text":"ёлка"}', { time: 5 }),
];

// Matches go by time, then by key: a and b both have time 1, photo 3, contact 4 and late 9.
// Deleted and failed messages are left out, the inside of a packet isn't searched, and a blank
// query finds nothing.
test.each([
  ['елка', ['a', 'b', 'photo', 'contact', 'late']],
  [' ЕЛКА УЖЕ\n', ['late']],
  ['договор', ['game']],
  ['agreement', []],
  ['  ', []],
])('%j finds %j', (query, ids) => {
  expect(findChatMessages(messages, query).map(({ key }) => key)).toEqual(ids.map(id => `me:${id}`));
});
