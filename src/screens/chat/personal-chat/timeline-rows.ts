import type { CallLogEntry } from '@/calls/state/call-log-entry';
import type { ChatMessage } from '@/model/messages/message-records';
import * as chatRows from '../timeline/chat-rows';

export type MessageRow = chatRows.MessageRow<ChatMessage>;
export type TimelineRow = chatRows.ChatRow<ChatMessage, CallLogEntry>;

export type TimelineParts = Omit<chatRows.ChatRowParts<ChatMessage, CallLogEntry>, 'events'> & {
  /** Newest first, as the log has them. */
  calls: readonly CallLogEntry[];
};

/** Makes the rows of one chat, oldest first. A row stays the same object until something of it changes. */
export function createTimelineRows() {
  const build = chatRows.createChatRows<ChatMessage, CallLogEntry>(({ id }) => `call:${id}`);
  return ({ calls, ...parts }: TimelineParts): TimelineRow[] => build({ ...parts, events: [...calls].reverse() });
}
