import { expect, test } from 'vitest';
import type { ChatMessage } from '../messages/message-records';
import { holdMessage } from './hold';

const id = (sign: string) => sign.repeat(32);
const packet = { v: 1, object: id('a'), turn: 0, parent: null, shape: 'sun', note: 'Для "тебя" / 💛' };
const message = (text: string, rest: Partial<ChatMessage> = {}): ChatMessage => ({
  id: id('1'),
  from: 'peer',
  text,
  time: 1,
  status: 'delivered',
  ...rest,
});
const written = (value: object, head = 'Держи · Hold ☀\nДля "тебя" / 💛') =>
  `${head}\n\n[RIVU:HOLD:1]${JSON.stringify(value)}`;

test('an object that somebody passed on is read as it was written', () => {
  expect(holdMessage(message(written(packet)))).toEqual(packet);
  const next = { ...packet, turn: 31, parent: id('2'), shape: 'paper', note: '' };
  expect(holdMessage(message(written(next, 'Держи · Hold ▱')))).toEqual(next);
});

test.each<[string, string, Partial<ChatMessage>?]>([
  ['other words before it', written(packet, 'Держи · Hold ☀\nДля тебя')],
  ['something behind it', `${written(packet)} `],
  ['a first turn that follows another', written({ ...packet, parent: id('2') })],
  ['a turn too many', written({ ...packet, turn: 32, parent: id('2') })],
  ['another order of its members', written(Object.fromEntries(Object.entries(packet).reverse()))],
  ['a forwarded one', written(packet), { forwarded: true }],
])('%s makes it an ordinary message', (_, text, rest) => {
  expect(holdMessage(message(text, rest))).toBeNull();
});
