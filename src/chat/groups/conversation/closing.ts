import type { GroupConversation } from './group-conversation';

export const closingOperations = {
  /** For good: what runs fails at its next step. What is stored stays. */
  close(this: GroupConversation): void {
    if (this.closed) return;
    if (this.hub.outgoingVideoParts?.chat === this) this.hub.outgoingVideoParts = undefined;
    // First: each message that gives up its place looks for another one to send.
    this.closed = true;
    this.departures.close();
    this.detachSecure();
    this.stopWakes();
    this.mediaController.abort();
    this.incomingFiles.pausePendingMedia();
    this.openedFiles.close();
  },

  stopWakes(this: GroupConversation): void {
    this.outbox.pause();
    this.waitingChanges.stop();
  },
};
