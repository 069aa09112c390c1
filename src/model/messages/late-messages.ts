import { deviceTime } from '@/basics/shared-time';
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
 * The same for photos, films and recordings, oldest first: they stay unread until they were seen, so only what came after
 * something below it was read or written is late. Whoever was away has others above.
 */
export const lateMedia = (messages: readonly ChatMessage[]): ChatMessage[] =>
  cameAbove(messages, ({ from, time, readAt, receivedAt }) =>
    // Only this device's clock says when something came or was read.
    from === 'me' ? deviceTime(time) : (readAt ?? receivedAt),
  ).filter(({ voice, attachment }) => voice || attachment);

/**
 * The same for a group: what the server got only after something that stands below and that the user has read or written.
 * Whoever was away for long has other unread messages above.
 */
export const lateInGroup = (messages: readonly GroupMessage[]): GroupMessage[] =>
  cameAbove(messages, ({ remote }) => remote?.createdAt);

function cameAbove<Message extends ChatMessage | GroupMessage>(
  messages: readonly Message[],
  timeOf: (message: Message) => number | undefined,
): Message[] {
  const late: Message[] = [];
  let firstKnown = Number.POSITIVE_INFINITY;
  for (let place = messages.length - 1; place >= 0; place--) {
    const message = messages[place]!;
    const time = timeOf(message);
    if (time === undefined) continue;
    if (message.from === 'me' || message.readAt) firstKnown = Math.min(firstKnown, time);
    else if (time > firstKnown) late.push(message);
  }
  return late.reverse();
}
