import type { ChatMarks } from '@/model/messages/local/chat-marks';
import type { HistoryRef } from '@/model/messages/message-records';
import { deleteLocalMessages } from '@/model/messages/tombstones';

export function storyDeletionKey(historyKey: string, side: HistoryRef['from'], storyId: string): string {
  return `${historyKey}:story-deleted:${side}:${storyId}`;
}

/** Statuses deleted by their author: the messages that carried them are tombstones. */
export function storyDeletionMarks(historyKey: string): ChatMarks {
  return {
    prefixes: [`${historyKey}:story-deleted:`],
    keysOf({ from, deleted, statusStory }) {
      return statusStory && !deleted ? [storyDeletionKey(historyKey, from, statusStory.id)] : [];
    },
    find(key, messages) {
      return messages.filter(message => this.keysOf(message).includes(key));
    },
    apply(messages, marks) {
      return deleteLocalMessages(
        messages,
        messages.filter(message => this.keysOf(message).some(key => marks.get(key))),
      );
    },
  };
}
