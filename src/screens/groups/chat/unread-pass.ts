import { isUnread } from '@/chat/groups/conversation/unread';
import { type GroupMessage, groupMessageKey } from '@/model/messages/message-records';

/** Whoever scrolls back so far has seen enough of what they missed. */
const DAYS_BACK = 13;

/** The user's way back through messages that they haven't read. */
export type UnreadPass = {
  /** It ends at a message from before. */
  readonly before: number;
  readonly oldestLoaded: number;
  /** What was unread as it began, by `groupMessageKey`. */
  readonly keys: ReadonlySet<string>;
};

/** `messages` are those of the chat, oldest first. */
export function beginUnreadPass(messages: readonly GroupMessage[]): UnreadPass | undefined {
  const [oldest, newest] = [messages[0], messages.at(-1)];
  if (!oldest || !newest) return undefined;
  const day = new Date(newest.time);
  // By the calendar: a day may have 23 or 25 hours.
  const before = new Date(day.getFullYear(), day.getMonth(), day.getDate() - DAYS_BACK).getTime();
  return { before, oldestLoaded: oldest.time, keys: new Set(messages.filter(isUnread).map(groupMessageKey)) };
}

type Passed = {
  messages: readonly GroupMessage[];
  seen: ReadonlySet<string>;
  /** The oldest message that the chat shows, once there are no older ones anywhere. */
  beginning: GroupMessage | undefined;
};

/** What counts as seen now: nothing before the end of the pass. */
export function endOfUnreadPass(
  { before, oldestLoaded, keys }: UnreadPass,
  { messages, seen, beginning }: Passed,
): ReadonlySet<string> | undefined {
  const isEnd = (message: GroupMessage) =>
    (message.time < before || message === beginning) && seen.has(groupMessageKey(message));
  if (!messages.some(isEnd)) return undefined;
  const loaded = messages.filter(message => message.time < oldestLoaded && isUnread(message));
  return new Set([...keys, ...loaded.map(groupMessageKey)]);
}
