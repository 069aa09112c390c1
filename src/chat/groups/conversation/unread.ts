import { experimentMessage } from '@/model/activities/experiment/packet';
import { quietActivityKeys } from '@/model/activities/quiet-activities';
import { changedMessages } from '@/model/messages/local/chat-history';
import { type GroupMessage, groupMessageKey } from '@/model/messages/message-records';
import type { GroupConversation } from './group-conversation';

/** Which steps of activities are quiet, for one state of the messages. */
export type ActivitySnapshot = {
  readonly messages: readonly GroupMessage[];
  readonly quiet: ReadonlySet<string>;
};

export type UnreadSnapshot = {
  readonly messages: readonly GroupMessage[];
  readonly quiet: ReadonlySet<string>;
  readonly count: number;
};

export const unreadOperations = {
  /**
   * Whether people talk here. A room for one event is no chat for anybody before somebody writes or begins something else in
   * it; the texts of one for a photo all belong to that.
   */
  isTalk(this: GroupConversation): boolean {
    const { purpose } = this.summary;
    if (purpose?.tool !== 'surprise') return !purpose;
    return this.messages.some(each => !each.deleted && !isOnCard(each, purpose.creator));
  },

  /** Whether a message comes without a notice and doesn't count as unread. */
  isSilentActivity(this: GroupConversation, message: GroupMessage): boolean {
    return !this.isTalk() || activityPolicy(this).has(groupMessageKey(message));
  },

  countUnread(this: GroupConversation): number {
    if (!this.isTalk()) return 0;
    const { messages, counted } = this;
    const quiet = activityPolicy(this);
    if (counted?.messages === messages && counted.quiet === quiet) return counted.count;
    const count = messages.filter(message => isUnread(message) && !quiet.has(groupMessageKey(message))).length;
    this.counted = { messages, quiet, count };
    return count;
  },
};

/** The messages that only move an activity on, by author and id. */
function activityPolicy(chat: GroupConversation): ReadonlySet<string> {
  const { messages, summary, activity } = chat;
  if (activity?.messages === messages) return activity.quiet;
  const hasNews =
    !activity ||
    changedMessages(activity.messages, messages).some(mayBeStep) ||
    changedMessages(messages, activity.messages).some(mayBeStep);
  const quiet = hasNews
    ? quietActivityKeys(
        messages.filter(mayBeStep).map(message => ({ message, author: message.author })),
        summary.id,
      )
    : activity.quiet;
  chat.activity = { messages, quiet };
  return quiet;
}

/** Whether a card leads to it. Only the events of whoever made the room have one. */
function isOnCard(message: GroupMessage, creator: string): boolean {
  const packet = experimentMessage(message);
  return packet?.kind === 'start' ? message.author === creator : packet !== null;
}

/** Whether the user hasn't seen a message of somebody else, on this device or another one. */
export function isUnread({ from, deleted, readAt, localSeenAt }: GroupMessage): boolean {
  return from === 'peer' && !deleted && !readAt && !localSeenAt;
}

/** Activities ride on the texts of messages, and a challenge on the caption of a file, too. */
function mayBeStep({ text, attachment, deleted, replyTo }: GroupMessage): boolean {
  return deleted ? replyTo !== undefined : text.includes('[RIVU:') || attachment?.caption?.includes('[RIVU:') === true;
}
