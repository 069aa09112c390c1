import { experimentMessage } from '@/model/activities/experiment/packet';
import { quietActivityKeys } from '@/model/activities/quiet-activities';
import { type GroupMessage, groupMessageKey } from '@/model/messages/message-records';
import type { GroupConversation } from './group-conversation';

/** Which steps of activities are quiet. */
export type ActivitySnapshot = {
  readonly steps: readonly GroupMessage[];
  readonly quiet: ReadonlySet<string>;
};

export type UnreadSnapshot = {
  readonly unseen: readonly GroupMessage[];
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
    const { counted } = this;
    const { unseen, steps } = this.pendingWork();
    const quiet = activityPolicy(this);
    if (counted?.unseen === unseen && counted.quiet === quiet) return counted.count;
    const count = unseen.length - steps.filter(step => isUnread(step) && quiet.has(groupMessageKey(step))).length;
    this.counted = { unseen, quiet, count };
    return count;
  },
};

/** The messages that only move an activity on, by author and id. */
function activityPolicy(chat: GroupConversation): ReadonlySet<string> {
  const { summary, activity } = chat;
  const { steps } = chat.pendingWork();
  if (activity?.steps === steps) return activity.quiet;
  const quiet = quietActivityKeys(
    steps.map(message => ({ message, author: message.author })),
    summary.id,
  );
  chat.activity = { steps, quiet };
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
