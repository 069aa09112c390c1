import { expect, test } from 'vitest';
import { lateInGroup } from './late-messages';
import type { GroupMessage } from './message-records';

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
