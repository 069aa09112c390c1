import type { CallLogEntry } from '@/calls/state/call-log-entry';
import { type ChatMessage, historyKey } from '@/model/messages/message-records';
import * as chatRows from '../timeline/chat-rows';

export type MessageRow = chatRows.MessageRow<ChatMessage>;
export type TimelineRow = chatRows.ChatRow<ChatMessage, CallLogEntry>;

export type TimelineParts = Omit<chatRows.ChatRowParts<ChatMessage, CallLogEntry>, 'events'> & {
  /** Newest first, as the log has them. */
  calls: readonly CallLogEntry[];
};

/** Makes the rows of one chat, oldest first. A row stays the same object until something of it changes. */
export function createTimelineRows() {
  const build = chatRows.createChatRows<ChatMessage, CallLogEntry>({
    message: historyKey,
    sender: ({ from }) => from,
    event: ({ id }) => `call:${id}`,
  });
  return ({ calls, ...parts }: TimelineParts): TimelineRow[] => build({ ...parts, events: [...calls].reverse() });
}

/** The row in which a message stands, by its `historyKey`: that of a folded photo is its album's. */
export const rowKeyOf = (rows: readonly TimelineRow[], message: string) => chatRows.rowKeyOf(rows, message, historyKey);
