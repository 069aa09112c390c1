import { findGroupMessage } from '@/model/messages/groups/group-merge';
import { groupMessageBelongsTo } from '@/model/messages/groups/group-messages';
import { type Group, groupTitle, memberEpoch } from '@/model/messages/groups/group-record';
import type { GroupMessage, MessageRef } from '@/model/messages/message-records';
import type { GroupConversation } from '../conversation/group-conversation';
import type { GroupCore } from '../conversation/group-core';
import { groupNotificationId } from '../conversation/notification-id';
import { isUnread } from '../conversation/unread';
import type { GroupHub } from './group-hub';
import type { GroupMessageNotice } from './hub-records';

/** Knows the newest message of all groups that may be announced inside the app. No screen shows it yet. */
export class GroupNotices {
  private notice: GroupMessageNotice | undefined;
  private changes = 0;

  constructor(private readonly hub: GroupHub) {}

  /** The newest message that the user hasn't seen, as long as it is one. */
  get messageNotice(): GroupMessageNotice | undefined {
    return this.notice && this.isCurrent(this.notice) ? this.notice : undefined;
  }

  /** Rises whenever a notice comes or goes. */
  get noticeRevision(): number {
    return this.changes;
  }

  /** Takes a new message, if the user hasn't seen it yet, in place of an older one. */
  showMessageNotice(group: Group, message: GroupMessage): void {
    const chat = announcingChat(this.hub, group.id);
    const stored = chat && unseenMessage(chat, message);
    if (!stored || !groupMessageBelongsTo(stored, this.hub.publicKey, group.id, chat.epoch)) return;
    const id = groupNotificationId(group.id, stored);
    const { epoch } = chat;
    if (this.notice?.id === id && this.notice.epoch === epoch) return;
    const { author, id: messageId } = stored;
    this.change({ id, groupId: group.id, epoch, author, messageId, title: groupTitle(group, this.hub.publicKey) });
  }

  /** With an id only that notice. */
  dismissMessageNotice(id?: string): void {
    if (this.notice && (id === undefined || this.notice.id === id)) this.change(undefined);
  }

  dismissGroupMessageNotice(groupId: string): void {
    if (this.notice?.groupId === groupId) this.change(undefined);
  }

  close(): void {
    this.notice = undefined;
  }

  private change(notice: GroupMessageNotice | undefined): void {
    this.notice = notice;
    this.changes++;
    this.hub.emit();
  }

  private isCurrent({ groupId, epoch, author, messageId }: GroupMessageNotice): boolean {
    const chat = announcingChat(this.hub, groupId);
    return chat?.epoch === epoch && unseenMessage(chat, { author, id: messageId }) !== undefined;
  }
}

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

function unseenMessage(chat: GroupCore, ref: MessageRef): GroupMessage | undefined {
  const message = findGroupMessage(chat.messages, ref);
  return message && isUnread(message) && !chat.isSilentActivity(message) ? message : undefined;
}
