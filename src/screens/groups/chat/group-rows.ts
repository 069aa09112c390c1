import { GROUP_MEMBERSHIP_NOTICE_MAX_AGE, type MembershipNotice } from '@/model/messages/groups/group-record';
import type { GroupMessage } from '@/model/messages/message-records';
import * as chatRows from '@/screens/chat/timeline/chat-rows';

export type GroupRow = chatRows.ChatRow<GroupMessage, MembershipNotice>;
export type GroupMessageRow = chatRows.MessageRow<GroupMessage>;

/** Makes the rows of one group, oldest first. A row stays the same object until something of it changes. */
export const createGroupRows = () =>
  chatRows.createChatRows<GroupMessage, MembershipNotice>(({ id }) => `membership:${id}`);

/** Who has left lately, oldest first. What happened before the oldest message is told once no older ones are to come. */
export function shownNotices(
  notices: readonly MembershipNotice[],
  { now, oldest }: { now: number; oldest: number },
): MembershipNotice[] {
  return notices
    .filter(({ time }) => time > now - GROUP_MEMBERSHIP_NOTICE_MAX_AGE && time >= oldest)
    .sort((one, other) => one.time - other.time || (one.id < other.id ? 1 : -1));
}
