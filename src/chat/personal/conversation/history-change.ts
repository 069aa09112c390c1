import { assertPairWritable } from '@/core/storage/history/pair-state';
import { findMessage } from '@/model/messages/history-merge';
import type { ChatMessage, HistoryRef } from '@/model/messages/message-records';
import type { Conversation } from './conversation';

const CLOSED = 'Диалог закрыт.';

export const historyChangeOperations = {
  /** Runs `operation` when every earlier one has settled. Whoever makes new messages of the present ones does it inside. */
  serial<Result>(this: Conversation, operation: () => Promise<Result> | Result): Promise<Result> {
    return this.operations.run('', () => {
      this.assertOpen();
      return operation();
    });
  },

  /** Fails when the chat was closed, the profile has changed, or the pairing in which the chat was opened is over. */
  assertOpen(this: Conversation): void {
    if (this.closed) throw new Error(CLOSED);
    if (this.identity.historyKey !== this.historyIdentityKey) {
      throw new Error('Профиль изменился. Откройте диалог заново.');
    }
    assertPairWritable(this.identity.publicKey, this.peer, this.pairGeneration);
  },

  /** `assertOpen`, for a send that may have been given up, too. */
  assertSending(this: Conversation, signal?: AbortSignal): void {
    this.assertOpen();
    if (signal?.aborted) throw new Error(CLOSED);
  },

  /** Fires when the chat closes. */
  historySignal(this: Conversation): AbortSignal {
    return this.historyAbort.signal;
  },

  /**
   * Stores new and changed messages (a deleted one is its tombstone) and shows them. `commit([])` takes in what marks beside
   * the history say. Called inside `serial`. `guard` runs between the steps: what it throws ends the commit.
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

  /** Shows what others have written into the stored history. */
  syncImportedHistory(this: Conversation): Promise<void> {
    return this.serial(() => this.commit([]));
  },

  /** Stores what `change` makes of a message as it is by then. Nothing happens when it was deleted, or `change` gives nothing. */
  changeMessage(
    this: Conversation,
    ref: HistoryRef,
    change: (message: ChatMessage) => ChatMessage | undefined,
  ): Promise<void> {
    return this.serial(async () => {
      const message = findMessage(this.messages, ref);
      const changed = message && !message.deleted && change(message);
      if (changed) await this.commit([changed]);
    });
  },
};
