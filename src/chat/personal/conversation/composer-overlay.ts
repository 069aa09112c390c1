import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import type { ChatMessage } from '@/model/messages/message-records';
import { visibleMessages } from '@/model/messages/tombstones';
import type { Conversation } from './conversation';

/** The messages of a history without the deleted ones. */
export type VisibleMessages = { readonly source: readonly ChatMessage[]; readonly rows: readonly ChatMessage[] };

export const composerOverlayOperations = {
  /** Shows the present messages, with what isn't stored yet laid over them. */
  publishMessages(this: Conversation): void {
    if (this.closed) return;
    if (this.visible.source !== this.messages) this.visible = visibleAfter(this.visible, this.messages);
    this.hooks.messages(this.reactionPreview.rows(this.composerText.rows(this.visible.rows)));
  },

  /** Changes the record that brings texts back that aren't in the history yet. */
  composerRecoveryChange(this: Conversation, change: (stored: string | null) => string | null): Promise<void> {
    return socialLetterStorage.change(this.composerRecoveryKey, change);
  },

  /** Whether a text of this id isn't in the history yet. */
  stagedText(this: Conversation, id: string): boolean {
    return this.composerText.has(id);
  },
};

/** What stands before the first change is taken over: a chat may be long, and most changes are at its end. */
function visibleAfter({ source, rows }: VisibleMessages, messages: readonly ChatMessage[]): VisibleMessages {
  let start = 0;
  while (start < source.length && source[start] === messages[start]) start++;
  const kept = rows.length - visibleMessages(source.slice(start)).length;
  return { source: messages, rows: rows.slice(0, kept).concat(visibleMessages(messages.slice(start))) };
}
