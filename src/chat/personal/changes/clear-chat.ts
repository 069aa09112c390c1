import { clearLocalChat } from '@/model/messages/local/clear-chat';
import { unfinishedFileWithdrawals } from '@/model/messages/withdrawals';
import type { Conversation } from '../conversation/conversation';
import { confirmWithoutFiles } from '../reception/secure-files';
import { stopStreamedVideos } from './message-content';

/** Clears the chat on this device; the peer keeps what has left. Gives the time of the clear. */
export async function clearChat(chat: Conversation): Promise<number> {
  chat.assertOpen();
  chat.departures.clear();
  chat.publishMessages();
  await chat.unsavedTexts.clear();
  const clearedAt = await chat.serial(async () => {
    await chat.locations.stopRunningLocations(chat.messages);
    const { secureDownloads, awaitedVideos } = chat.pendingWork();
    await confirmWithoutFiles(chat.receipts, [...secureDownloads, ...awaitedVideos]);
    const unfinished = unfinishedFileWithdrawals(chat.messages);
    try {
      const time = await clearLocalChat(chat.peer, chat.identity);
      for (const { id } of unfinished) chat.departures.queue.abortRunning(id);
      // Not before: a chat that can't be cleared keeps its videos.
      stopStreamedVideos(
        chat,
        chat.messages.filter(({ mediaV2 }) => mediaV2),
      );
      return time;
    } finally {
      // What is marked as deleted by now stays deleted, also when the rest has failed. Its files are taken back, too.
      for (const { id } of unfinished) chat.deletions.noteWithdrawal(id);
      await chat.commit([]);
    }
  });
  chat.deletions.flushMessageDeletions().catch(() => {});
  chat.outbox.flushOutbox();
  chat.locations.flushLocations().catch(() => {});
  return clearedAt;
}
