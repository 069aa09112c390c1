import { findMessage } from '@/model/messages/history-merge';
import type { ChatMessage, HistoryRef } from '@/model/messages/message-records';
import type { Conversation } from './conversation';

export const historyCommitOperations = {
  /**
   * Stores new and changed messages (a deleted one is its tombstone) and shows them. `commit([])` takes in what marks beside
   * the history say. Called inside `serialize`. `guard` runs between the steps: what it throws ends the commit.
   */
  async commit(this: Conversation, changed: readonly ChatMessage[], guard?: () => void): Promise<void> {
    const check = () => {
      guard?.();
      this.assertOpen();
    };
    check();
    const { locations } = this;
    const next = locations.overlayImmediateStops(changed);
    await locations.persistLocationStops(next);
    this.messages = locations.overlayImmediateStops(await this.history.commit(next, check));
    this.publishMessages();
  },

  /** Stores what `change` makes of a message as it is by then. Nothing happens when it was deleted, or `change` gives nothing. */
  changeMessage(
    this: Conversation,
    ref: HistoryRef,
    change: (message: ChatMessage) => ChatMessage | undefined,
  ): Promise<void> {
    return this.serialize(async () => {
      const message = findMessage(this.messages, ref);
      const changed = message && !message.deleted && change(message);
      if (changed) await this.commit([changed]);
    });
  },
};
