/*
 * Deletes messages on this device, or hands own ones over for deletion on both sides. Refs first
 * pass through the departures, and only those given back are deleted from the history. The local
 * deletion runs in the chat's serial section, and outbox and locations are flushed after it.
 */
import { saveHistoryDeletions } from '@/model/messages/deletion-marks';
import type { ChatMessage, HistoryRef } from '@/model/messages/message-records';
import { pendingMessageWithdrawal } from '@/model/messages/withdrawals';
import { keyValueStore } from '@/platform/key-value-store';
import { randomBytes } from '@/platform/random';
import type { Conversation } from '../conversation/conversation';
import { confirmWithoutFiles } from '../reception/secure-files';
import { deleteMessagesForAll, findMessages } from './delete-for-all';
import { removeContent } from './message-content';

/** Deletes messages on this device, or own ones for both sides. */
export async function deleteMessages(
  chat: Conversation,
  given: readonly HistoryRef[],
  scope: 'me' | 'all' = 'me',
): Promise<void> {
  const refs = await chat.departures.discard(given, id => chat.unsavedTexts.forget(id));
  if (scope === 'all') return deleteMessagesForAll(chat, refs);
  await chat.serial(() => deleteHere(chat, findMessages(chat, refs)));
  chat.outbox.flushOutbox();
  chat.locations.flushLocations().catch(() => {});
}

async function deleteHere(chat: Conversation, messages: readonly ChatMessage[]): Promise<void> {
  if (!messages.length) return;
  const { historyKey, identity, departures, deletions } = chat;
  await chat.locations.stopRunningLocations(messages);
  await confirmWithoutFiles(chat.receipts, messages);
  const withdrawals = messages.flatMap(message => pendingMessageWithdrawal(message) ?? []);
  // Marks and withdrawals are handed over in one call, before content is removed, so a later
  // failure can't bring back the messages.
  await saveHistoryDeletions(keyValueStore, historyKey, identity, messages, randomBytes, withdrawals);
  for (const { id } of withdrawals) {
    departures.queue.abortRunning(id);
    deletions.noteWithdrawal(id);
  }
  if (withdrawals.length) deletions.flushMessageDeletions().catch(() => {});
  try {
    await removeContent(chat, messages);
  } finally {
    // Runs also when removing content has failed. The error then skips the forgetting below, so
    // messages the commit has listed as deleted stay listed and the next wipe removes their
    // content.
    await chat.commit([]);
  }
  chat.deletedMessages.forget(messages);
  for (const { from, id } of messages) if (from === 'me') departures.queue.cancelPending(id);
}
