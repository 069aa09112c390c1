import { expect, test } from 'vitest';
import type { GroupMessage } from '@/model/messages/message-records';
import { beginUnreadPass, endOfUnreadPass } from './unread-pass';

const day = (date: number, hour = 12) => new Date(2026, 9, date, hour).getTime();
const message = (id: string, time: number, rest: Partial<GroupMessage> = {}): GroupMessage => ({
  id,
  author: 'a',
  senderEpoch: 'e',
  from: 'peer',
  text: id,
  time,
  status: 'delivered',
  ...rest,
});

test('whoever scrolls back two weeks, over a change of the clock too, has seen what they missed', () => {
  const loaded = [message('read', day(16), { readAt: 1 }), message('unread', day(20)), message('new', day(30))];
  const pass = beginUnreadPass(loaded)!;
  const older = [message('first', day(10)), message('old', day(16, 23)), message('edge', day(17, 0))];
  const messages = [...older, ...loaded].sort((one, other) => one.time - other.time);
  const end = (name: string, beginning?: GroupMessage) => {
    const seen = new Set([`a:${name}`]);
    return endOfUnreadPass(pass, { messages, seen, beginning });
  };
  expect(end('edge')).toBeUndefined();
  expect(end('old')).toEqual(new Set(['a:unread', 'a:new', 'a:first']));
  // Before the oldest message with a row may be some that stand in a tool alone.
  expect(end('unread')).toBeUndefined();
  expect(end('unread', loaded[1])?.size).toBe(3);
  expect(beginUnreadPass([])).toBeUndefined();
});
