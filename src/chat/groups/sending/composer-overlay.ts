import { compareGroupMessages } from '@/model/messages/groups/group-messages';
import type { GroupMessage } from '@/model/messages/message-records';
import { PendingComposerText } from '@/model/messages/unsent/pending-messages';
import type { GroupConversation } from '../conversation/group-conversation';
import { findOwnMessage, isWaiting } from './waiting-messages';

export const composerOverlayOperations = {
  /** Texts that the history does not hold yet. */
  composerPresentation(this: GroupConversation): PendingComposerText<GroupMessage> {
    const tellOfChange = () => {
      if (!this.closed) this.hub.emit();
    };
    this.composerText ??= new PendingComposerText(tellOfChange, compareGroupMessages);
    return this.composerText;
  },

  /** Whether a text of this id is not in the history yet. */
  stagedText(this: GroupConversation, id: string): boolean {
    return this.composerText?.has(id) ?? false;
  },

  /** Whether a message is being saved or sent at this moment. */
  outgoingSending(this: GroupConversation, id: string): boolean {
    return this.retries.has(id) || (this.composerText?.sending(id) ?? false);
  },

  /** Why an own message did not leave; nothing while it is being sent. */
  outgoingError(this: GroupConversation, id: string): string | undefined {
    const staged = this.composerText?.error(id);
    if (staged !== undefined || this.outgoingSending(id)) return staged;
    const message = findOwnMessage(this, id);
    return message && isWaiting(message) ? this.outgoingErrors.get(id) : undefined;
  },

  composerRecoveryChange(this: GroupConversation, change: (stored: string | null) => string | null): Promise<void> {
    return this.hub.storage.change(this.composerRecoveryKey, change);
  },
};
