import type { Conversation } from '../conversation/conversation';

export const importedHistoryOperations = {
  /** Shows what an import has written into the stored history. */
  syncImportedHistory(this: Conversation): Promise<void> {
    return this.serialize(() => this.commit([]));
  },
};
