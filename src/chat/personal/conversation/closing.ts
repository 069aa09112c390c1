import { cancelAttachmentJobs } from '@/core/storage/media/attachment-jobs';
import type { Conversation } from './conversation';

export const closingOperations = {
  /** For good: what runs fails, and nothing is shown any more. */
  close(this: Conversation): void {
    if (this.closed) return;
    this.secureEndpointStop?.();
    this.secureEndpointStop = undefined;
    cancelAttachmentJobs(this);
    // First: each text that gives up its place looks for another one to send.
    this.closed = true;
    this.composerText.clear();
    this.messageSendQueue.close();
    this.outboxRetryAt.clear();
    this.outgoingErrors.clear();
    this.pausedUploads.clear();
    this.historyAbort.abort();
    this.history.close();
    this.epoch++;
    this.cleanupQuality?.();
    clearTimeout(this.deadline);
    clearTimeout(this.timer);
    this.server?.close();
    this.peerSession?.close();
  },

  /** Closes, and resolves when no change of the history runs any more. */
  async closeAndWait(this: Conversation): Promise<void> {
    this.close();
    await this.operations.idle('');
  },
};
