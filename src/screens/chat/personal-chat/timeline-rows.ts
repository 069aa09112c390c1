import type { CallLogEntry } from '@/calls/state/call-log-entry';
import type { ChatMessage } from '@/model/messages/message-records';
import * as chatRows from '../timeline/chat-rows';
import type { ToolEvent } from '../tools/chat-tool';

export type MessageRow = chatRows.MessageRow<ChatMessage>;
export type TimelineEvent = CallLogEntry | ToolEvent;
export type TimelineRow = chatRows.ChatRow<ChatMessage, TimelineEvent>;

export type TimelineParts = Omit<chatRows.ChatRowParts<ChatMessage, TimelineEvent>, 'events'> & {
  /** Newest first, as the log has them. */
  calls: readonly CallLogEntry[];
  /** What tools have to tell, in any order. */
  told: readonly ToolEvent[];
};

export const isToldByTool = (event: TimelineEvent): event is ToolEvent => 'card' in event;

/** Makes the rows of one chat, oldest first. A row stays the same object until something of it changes. */
export function createTimelineRows() {
  const build = chatRows.createChatRows<ChatMessage, TimelineEvent>(event =>
    isToldByTool(event) ? event.key : `call:${event.id}`,
  );
  return ({ calls, told, ...parts }: TimelineParts): TimelineRow[] => {
    const events = [...told, ...[...calls].reverse()].sort((one, other) => one.time - other.time);
    return build({ ...parts, events });
  };
}
