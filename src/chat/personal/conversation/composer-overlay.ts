import { socialLetterStorage } from '@/core/storage/history/serialized-storage';
import { noteSuccessor, sameUpTo } from '@/model/messages/list-successors';
import type { ChatMessage } from '@/model/messages/message-records';
import { visibleMessages } from '@/model/messages/tombstones';
import { sealedPendingTexts } from '@/model/messages/unsent/pending-text';
import type { Conversation } from './conversation';

/** What people see of a history. */
export type VisibleMessages = { readonly source: readonly ChatMessage[]; readonly rows: readonly ChatMessage[] };

export const composerOverlayOperations = {
  /** Shows the present messages, with what isn't stored yet laid over them. */
  publishMessages(this: Conversation): void {
    if (this.closed) return;
    if (this.visible.source !== this.messages) this.visible = visibleAfter(this.visible, this.messages);
    this.hooks.messages(this.reactions.show(this.departures.texts.rows(this.visible.rows)));
  },

  /** Changes the record that brings texts back that aren't in the history yet. */
  composerRecoveryChange(this: Conversation, change: (stored: string | null) => string | null): Promise<void> {
    return socialLetterStorage.change(this.composerRecoveryKey, sealedPendingTexts(this.identity, change));
  },
};

/** What stands before the first change is taken over: a chat may be long, and most changes are at its end. */
function visibleAfter({ source, rows }: VisibleMessages, messages: readonly ChatMessage[]): VisibleMessages {
  const start = sameUpTo(source, messages);
  const kept = rows.length - visibleMessages(source.slice(start)).length;
  const others = visibleMessages(messages.slice(start));
  if (kept + others.length === messages.length) return { source: messages, rows: messages };
  const next = (kept === rows.length ? rows : rows.slice(0, kept)).concat(others);
  noteSuccessor(rows, next, kept);
  return { source: messages, rows: next };
}
