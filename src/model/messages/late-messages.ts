import { compareChatMessages } from './history-merge';
import type { ChatMessage } from './message-records';

/**
 * Tells which unread messages came in above what the user has read or written already. Whoever looks at the newest end of
 * the chat may miss them.
 */
export function lateAmong(messages: readonly ChatMessage[]): (message: ChatMessage) => boolean {
  const known = messages.findLast(({ from, readAt }) => from === 'me' || readAt);
  // What was stored before receipts had a time is no news.
  return message => Boolean(known && message.receivedAt) && compareChatMessages(message, known!) < 0;
}
