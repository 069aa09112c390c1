import { clearLocalChat } from '@/model/messages/local/clear-chat';
import { unfinishedFileWithdrawals } from '@/model/messages/withdrawals';
import type { Conversation } from '../conversation/conversation';
import { confirmWithoutFiles } from '../reception/secure-files';
import { stopStreamedVideos } from './message-content';

export const clearChatOperations = {
  /** Clears the chat on this device; the peer keeps what has left. Gives the time of the clear. */
  async clearChat(this: Conversation): Promise<number> {
    this.assertOpen();
    this.departures.clear();
    this.publishMessages();
    await this.composerRecoveryChange(() => {
      this.assertOpen();
      return null;
    });
    const clearedAt = await this.serialize(async () => {
      await this.locations.stopRunningLocations(this.messages);
      const { secureDownloads, awaitedVideos } = this.pendingWork();
      await confirmWithoutFiles(this.receipts, [...secureDownloads, ...awaitedVideos]);
      const unfinished = unfinishedFileWithdrawals(this.messages);
      try {
        const time = await clearLocalChat(this.peer, this.identity);
        for (const { id } of unfinished) this.departures.queue.abortRunning(id);
        // Not before: a chat that can't be cleared keeps its videos.
        stopStreamedVideos(
          this,
          this.messages.filter(({ mediaV2 }) => mediaV2),
        );
        return time;
      } finally {
        // What is marked as deleted by now stays deleted, also when the rest has failed. Its files are taken back, too.
        for (const { id } of unfinished) this.messageDeletions.add(`${this.historyKey}:withdraw:${id}`);
        await this.commit([]);
      }
    });
    this.wakeMessageDeletions();
    this.outbox.sendDue();
    this.locations.flushLocations().catch(() => {});
    return clearedAt;
  },
};
