import { expect, test } from 'vitest';
import type { ChatMessage } from '../messages/message-records';
import { encodeHold, type HoldPacket, holdMessage } from './hold';
import { canReturnHold, holdThreads, nextHold } from './hold-journey';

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

const pass = (number: number, from: 'me' | 'peer', rest: Partial<HoldPacket> = {}): ChatMessage => {
  const parent = number ? id(String(number)) : null;
  const own = { ...packet, turn: number, parent, shape: 'paper', note: '', ...rest } as HoldPacket;
  return message(encodeHold(own), { id: id(String(number + 1)), from, time: number });
};

test('an object goes back and forth, as long as it is clear how', () => {
  const chat = [pass(0, 'me'), pass(1, 'peer')];
  const [thread] = holdThreads(chat);
  expect(nextHold(thread, 'sun', 'Back')).toEqual({ ...packet, turn: 2, parent: id('2'), note: 'Back' });
  expect(() => nextHold(thread, 'sun', ' ')).toThrow('Invalid Hold object');
  expect(() => nextHold(holdThreads([pass(0, 'me')])[0], 'sun', '')).toThrow('Hold turn is no longer available');

  const journeys = (messages: ChatMessage[]) => holdThreads(messages).map(({ steps }) => steps.length);
  const other = pass(0, 'peer', { object: id('0') });
  expect(journeys([other, ...chat])).toEqual([2, 1]);
  // Two that begin, a turn out of the same hand, two answers to one.
  expect(journeys([...chat, { ...pass(0, 'me'), id: id('9') }])).toEqual([0]);
  expect(journeys([pass(0, 'me'), pass(1, 'me')])).toEqual([1]);
  const forked = [...chat, pass(2, 'me'), { ...pass(2, 'me'), id: id('9') }];
  expect([journeys(forked), canReturnHold(holdThreads(forked)[0])]).toEqual([[2], false]);
});
