import { expect, test } from 'vitest';
import { hearServerTime, sharedTime } from '@/basics/shared-time';
import { lateInGroup, lateMedia } from './late-messages';
import type { ChatMessage, GroupMessage } from './message-records';

const message = (time: number, createdAt: number, rest: Partial<GroupMessage> = {}) =>
  ({ id: `${time}`, author: 'a', from: 'peer', time, remote: { createdAt }, ...rest }) as GroupMessage;

test('late in a group is what the server got after something below it that was read or written', () => {
  const unread = message(10, 10);
  const late = message(20, 50);
  const read = message(30, 30, { readAt: 40 });
  const slow = message(35, 70, { from: 'me' });
  const newest = message(60, 60);
  const pending = { ...message(70, 0, { from: 'me' }), remote: undefined } as unknown as GroupMessage;
  expect(lateInGroup([unread, late, read, slow, newest, pending])).toEqual([late]);
  expect(lateInGroup([unread, late])).toEqual([]);
});

test.each([
  ['right', 0],
  ['slow', 600_000],
  ['fast', -600_000],
])('a film is late that came after something below it was read or written: the clock is %s', (_, wrongBy) => {
  hearServerTime(Date.now() + wrongBy, Date.now());
  const film = (time: number, receivedAt: number) =>
    ({ time, receivedAt, from: 'peer', attachment: {} }) as ChatMessage;
  const text = (time: number, rest: Partial<ChatMessage>) =>
    ({ time, receivedAt: time, from: 'peer', ...rest }) as ChatMessage;
  const [early, late, lateToo] = [film(10, 20), film(15, 50), film(35, 80)];
  const unread = text(17, { receivedAt: 50 });
  const read = text(30, { readAt: 40 });
  const own = text(sharedTime(60), { from: 'me' });
  expect(lateMedia([early, late, unread, read, lateToo, own, film(90, 95)])).toEqual([late, lateToo]);
  expect(lateMedia([early, late, unread])).toEqual([]);
});
