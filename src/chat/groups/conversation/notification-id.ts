import type { GroupMessage } from '@/model/messages/message-records';

/** Names a group message to the badge, to notices in the app and to those of the device. */
export function groupNotificationId(
  groupId: string,
  { author, id, remote }: Pick<GroupMessage, 'author' | 'id' | 'remote'>,
): string {
  return `g:${groupId}:${author}:${remote?.wireId ?? id}`;
}
