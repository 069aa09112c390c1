import { compareChatMessages } from './history-merge';
import type { ChatMessage, GroupMessage } from './message-records';

/**
 * Tells which unread messages came in above what the user has read or written already. Whoever looks at the newest end of
 * the chat may miss them.
 */
export function lateAmong(messages: readonly ChatMessage[]): (message: ChatMessage) => boolean {
  const known = messages.findLast(({ from, readAt }) => from === 'me' || readAt);
  // What was stored before receipts had a time is no news.
  return message => Boolean(known && message.receivedAt) && compareChatMessages(message, known!) < 0;
}

/**
 * The same for a group, oldest first: what the server got only after something that stands below and that the user has
 * read or written. Whoever was away for long has other unread messages above.
 */
export function lateInGroup(messages: readonly GroupMessage[]): GroupMessage[] {
  const late: GroupMessage[] = [];
  let firstKnown = Number.POSITIVE_INFINITY;
  for (let place = messages.length - 1; place >= 0; place--) {
    const { from, readAt, remote } = messages[place]!;
    if (!remote) continue;
    if (from === 'me' || readAt) firstKnown = Math.min(firstKnown, remote.createdAt);
    else if (remote.createdAt > firstKnown) late.push(messages[place]!);
  }
  return late.reverse();
}
