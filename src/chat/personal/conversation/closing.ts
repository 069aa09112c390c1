import type { Conversation } from './conversation';

export const closingOperations = {
  /** For good: what runs fails, and nothing is shown any more. */
  close(this: Conversation): void {
    if (this.closed) return;
    this.unregisterSecure?.();
    this.unregisterSecure = undefined;
    // First: each message that gives up its place looks for another one to send.
    this.closed = true;
    this.departures.close();
    this.outgoingVideos.close();
    this.incomingVideos.close();
    this.historyAbort.abort();
    this.history.close();
    this.server?.close();
    this.calls.disconnect();
  },

  /** Closes, and resolves when nothing of the chat is written any more. */
  async closeAndWait(this: Conversation): Promise<void> {
    const videos = [
      ...[...this.incomingVideos.mediaV2Receives.values()].map(({ work }) => work),
      this.outgoingVideos.idle(),
    ];
    this.close();
    await Promise.all([this.operations.idle(''), ...videos]);
  },
};
