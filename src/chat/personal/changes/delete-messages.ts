import { saveHistoryDeletions } from '@/model/messages/deletion-marks';
import { findMessage } from '@/model/messages/history-merge';
import { locationActive } from '@/model/messages/live-location';
import type { ChatMessage, HistoryRef } from '@/model/messages/message-records';
import { isHistoryRef } from '@/model/messages/tombstones';
import { pendingMessageWithdrawal } from '@/model/messages/withdrawals';
import { keyValueStore } from '@/platform/key-value-store';
import { randomBytes } from '@/platform/random';
import type { Conversation } from '../conversation/conversation';
import { stoppedLocationMessage } from './live-locations';
import { removeContent } from './message-content';

export const deleteMessagesOperations = {
  /** Deletes messages on this device, or own ones for both sides. */
  async deleteMessages(this: Conversation, refs: readonly HistoryRef[], scope: 'me' | 'all' = 'me'): Promise<void> {
    if (scope === 'all') return this.deleteMessagesForAll(refs);
    await this.serialize(() => deleteHere(this, findMessages(this, refs)));
    this.flushOutbox();
    this.locations.flushLocations().catch(() => {});
  },
};

/** The messages that are still there to be deleted. */
export function findMessages(chat: Conversation, refs: readonly HistoryRef[]): ChatMessage[] {
  if (!refs.every(isHistoryRef)) throw new Error('Неверный список сообщений.');
  const found = new Set(refs.flatMap(ref => findMessage(chat.messages, ref) ?? []));
  return [...found].filter(message => !message.deleted);
}

/** The peer must hear that a live location has ended, also when its message is deleted. */
export async function stopRunningLocations(chat: Conversation, messages: readonly ChatMessage[]): Promise<void> {
  const running = messages.filter(({ from, location }) => from === 'me' && locationActive(location));
  if (running.length) await chat.commit(running.map(message => stoppedLocationMessage(message)));
}

async function deleteHere(chat: Conversation, messages: readonly ChatMessage[]): Promise<void> {
  if (!messages.length) return;
  const { historyKey, identity, messageSendQueue } = chat;
  await stopRunningLocations(chat, messages);
  const withdrawals = messages.flatMap(message => pendingMessageWithdrawal(message) ?? []);
  await saveHistoryDeletions(keyValueStore, historyKey, identity, messages, randomBytes, withdrawals);
  for (const { id } of withdrawals) {
    messageSendQueue.abortRunning(id);
    chat.messageDeletions.add(`${historyKey}:withdraw:${id}`);
  }
  if (withdrawals.length) chat.wakeMessageDeletions();
  try {
    await removeContent(chat, messages);
  } finally {
    await chat.commit([]);
  }
  chat.deletedMessages.forget(messages);
  for (const { from, id } of messages) if (from === 'me') messageSendQueue.cancelPending(id);
}
