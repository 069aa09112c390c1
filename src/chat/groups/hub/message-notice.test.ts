import { expect, test } from 'vitest';
import type { GroupConversation } from '../conversation/group-conversation';
import { groupNotificationId } from '../conversation/notification-id';
import { groupOf, idOf, messageOf, newGroupChat, newPerson } from '../groups.fixture';

const [anna, boris] = [newPerson('Anna'), newPerson('Boris')];
const message = messageOf(1, boris, 2);

test('a new message is announced once', async () => {
  const { hub, chat } = await newGroupChat(anna, groupOf([anna, boris]));
  await chat.commit([message, messageOf(2, boris, 2)]);
  hub.showMessageNotice(chat.summary, message);
  hub.showMessageNotice(chat.summary, message);
  const id = groupNotificationId(chat.summary.id, message);
  expect(hub.messageNotice).toEqual({
    ...{ id, groupId: chat.summary.id, epoch: chat.epoch },
    ...{ author: boris.publicKey, messageId: message.id, title: 'Friends' },
  });
  expect(hub.noticeRevision).toBe(1);
  hub.showMessageNotice(chat.summary, messageOf(2, boris, 2));
  hub.dismissMessageNotice(id);
  expect(hub.messageNotice?.messageId).toBe(idOf(2));
  hub.dismissMessageNotice();
  expect([hub.messageNotice, hub.noticeRevision]).toEqual([undefined, 3]);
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
  hub.showMessageNotice(chat.summary, message);
  expect(hub.messageNotice).toBeDefined();
  await end(chat);
  expect(hub.messageNotice).toBeUndefined();
  hub.showMessageNotice(chat.summary, message);
  expect(hub.messageNotice).toBeUndefined();
});
