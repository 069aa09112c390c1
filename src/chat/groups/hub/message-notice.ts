import { findGroupMessage } from '@/model/messages/groups/group-merge';
import { groupMessageBelongsTo } from '@/model/messages/groups/group-messages';
import { type Group, memberEpoch } from '@/model/messages/groups/group-record';
import type { GroupMessage, MessageRef } from '@/model/messages/message-records';
import type { GroupConversation } from '../conversation/group-conversation';
import { groupNotificationId } from '../conversation/notification-id';
import { isUnread } from '../conversation/unread';
import type { GroupHub } from './group-hub';
import type { GroupMessageNotice } from './hub-records';

export const messageNoticeOperations = {
  /** Announces a new message inside the app, if the user hasn't seen it yet. It takes the place of an older one. */
  showMessageNotice(this: GroupHub, group: Group, message: GroupMessage): void {
    const chat = announcingChat(this, group.id);
    const stored = chat && unseenMessage(chat, message);
    if (!stored || !groupMessageBelongsTo(stored, this.publicKey, group.id, chat.epoch)) return;
    const id = groupNotificationId(group.id, stored);
    const { epoch } = chat;
    if (this.notice?.id === id && this.notice.epoch === epoch) return;
    const { author, id: messageId } = stored;
    this.notice = { id, groupId: group.id, epoch, author, messageId, title: group.title };
    this.noticeRevision++;
    this.emit();
  },

  isNoticeCurrent(this: GroupHub, { groupId, epoch, author, messageId }: GroupMessageNotice): boolean {
    const chat = announcingChat(this, groupId);
    return chat?.epoch === epoch && unseenMessage(chat, { author, id: messageId }) !== undefined;
  },

  /** With an id only that notice. */
  dismissMessageNotice(this: GroupHub, id?: string): void {
    if (!this.notice || (id !== undefined && this.notice.id !== id)) return;
    this.notice = undefined;
    this.noticeRevision++;
    this.emit();
  },

  dismissGroupMessageNotice(this: GroupHub, groupId: string): void {
    if (this.notice?.groupId === groupId) this.dismissMessageNotice(this.notice.id);
  },
};

/** The chat of a group whose messages may be announced now. */
function announcingChat(
  { closed, conversations, publicKey }: GroupHub,
  groupId: string,
): GroupConversation | undefined {
  const chat = conversations.get(groupId);
  if (closed || !chat || chat.visible || chat.muted) return undefined;
  const { summary, epoch } = chat;
  return summary.state === 'active' && memberEpoch(summary, publicKey) === epoch ? chat : undefined;
}

function unseenMessage(chat: GroupConversation, ref: MessageRef): GroupMessage | undefined {
  const message = findGroupMessage(chat.messages, ref);
  return message && isUnread(message) && !chat.isSilentActivity(message) ? message : undefined;
}
