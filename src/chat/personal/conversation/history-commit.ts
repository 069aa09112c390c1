import { findMessage } from '@/model/messages/history-merge';
import { applyLocationChange } from '@/model/messages/live-location';
import type { ChatMessage, HistoryRef } from '@/model/messages/message-records';
import type { Conversation } from './conversation';
import { awaitsOrdinarySending } from './work-index';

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
    const next = this.overlayImmediateStops(changed);
    await this.persistLocationStops(next);
    this.messages = this.overlayImmediateStops(await this.history.commit(next, check));
    for (const id of this.pausedUploads) {
      const message = findMessage(this.messages, { id, from: 'me' });
      if (!message?.attachment || !awaitsOrdinarySending(message)) this.pausedUploads.delete(id);
    }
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

  /** Lays over `messages` the locations that were stopped in this run. The same list when nothing changes. */
  overlayImmediateStops(this: Conversation, messages: readonly ChatMessage[]): readonly ChatMessage[] {
    const stops = this.immediateLocationStops;
    if (!stops.size) return messages;
    const result = messages.map(message => {
      const stop = message.from === 'me' && message.location && stops.get(message.id);
      if (!stop) return message;
      const location = applyLocationChange(message.location!, { stop });
      return location === message.location ? message : { ...message, location };
    });
    return result.some((message, place) => message !== messages[place]) ? result : messages;
  },
};
