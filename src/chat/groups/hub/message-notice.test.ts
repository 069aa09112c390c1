import { expect, test } from 'vitest';
import type { GroupConversation } from '../conversation/group-conversation';
import { groupNotificationId } from '../conversation/notification-id';
import { groupOf, idOf, messageOf, newGroupChat, newPerson } from '../groups.fixture';

const [anna, boris] = [newPerson('Anna'), newPerson('Boris')];
const message = messageOf(1, boris, 2);

test('a new message is announced once', async () => {
  const { hub, chat } = await newGroupChat(anna, groupOf([anna, boris]));
  await chat.commit([message, messageOf(2, boris, 2)]);
  hub.notices.showMessageNotice(chat.summary, message);
  hub.notices.showMessageNotice(chat.summary, message);
  const id = groupNotificationId(chat.summary.id, message);
  expect(hub.notices.messageNotice).toEqual({
    ...{ id, groupId: chat.summary.id, epoch: chat.epoch },
    ...{ author: boris.publicKey, messageId: message.id, title: 'Friends' },
  });
  expect(hub.notices.noticeRevision).toBe(1);
  hub.notices.showMessageNotice(chat.summary, messageOf(2, boris, 2));
  hub.notices.dismissMessageNotice(id);
  expect(hub.notices.messageNotice?.messageId).toBe(idOf(2));
  hub.notices.dismissMessageNotice();
  expect([hub.notices.messageNotice, hub.notices.noticeRevision]).toEqual([undefined, 3]);
});

test.each<[string, (chat: GroupConversation) => unknown]>([
  ['the chat is on screen', chat => chat.setVisible(true)],
  ['the group is muted', chat => chat.setMuted(true)],
  ['the message was read', chat => chat.commit([{ ...message, readAt: 5 }])],
  ['the message was seen', chat => chat.commit([{ ...message, localSeenAt: 5 }])],
  ['the message was deleted', chat => chat.commit([{ ...message, text: '', deleted: true }])],
])('a notice ends, and no new one comes, when %s', async (_name, end) => {
  const { hub, chat } = await newGroupChat(anna, groupOf([anna, boris]));
  await chat.commit([message]);
  hub.notices.showMessageNotice(chat.summary, message);
  expect(hub.notices.messageNotice).toBeDefined();
  await end(chat);
  expect(hub.notices.messageNotice).toBeUndefined();
  hub.notices.showMessageNotice(chat.summary, message);
  expect(hub.notices.messageNotice).toBeUndefined();
});
