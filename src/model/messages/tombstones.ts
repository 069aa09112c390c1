import { isHex } from '@/basics/record-checks';
import { activityDeletionReply } from '../activities/deletion-replies';
import { togetherCardDeletionReply } from '../activities/shared-cards/deleted-card';
import type { ChatMessage, HistoryRef } from './message-records';

/**
 * What stays of a deleted message: its identity, time and read marks, and what the activities must know of a deleted
 * step. An `earlier` tombstone of the same message knows that better than a message that came after it.
 */
export function messageTombstone(message: ChatMessage, earlier?: ChatMessage): ChatMessage {
  const { id, from, time, status, locationPending, readAt, readReceiptSent } = message;
  const reply = (earlier?.deleted && deletionReply(earlier)) || deletionReply(message);
  const tombstone: ChatMessage = { id, from, time, text: '', status, deleted: true };
  if (reply) tombstone.replyTo = reply;
  // The peer must still learn that the location ended.
  if (locationPending?.stop) tombstone.locationPending = locationPending;
  if (readAt !== undefined) tombstone.readAt = readAt;
  if (readReceiptSent !== undefined) tombstone.readReceiptSent = readReceiptSent;
  return tombstone;
}

function deletionReply(message: ChatMessage) {
  return togetherCardDeletionReply(message) ?? activityDeletionReply(message);
}

/** Turns the named messages into tombstones. Gives back `messages` itself when there was nothing left to delete. */
export function deleteLocalMessages(
  messages: readonly ChatMessage[],
  refs: readonly HistoryRef[],
): readonly ChatMessage[] {
  if (!refs.length) return messages;
  const named = { me: new Set<string>(), peer: new Set<string>() };
  for (const ref of refs) {
    if (!isHistoryRef(ref)) throw new Error('Неверный список сообщений.');
    named[ref.from].add(ref.id);
  }
  let changed = false;
  const result = messages.map(message => {
    if (message.deleted || !named[message.from].has(message.id)) return message;
    changed = true;
    return messageTombstone(message);
  });
  return changed ? result : messages;
}

export function isHistoryRef(value: Partial<HistoryRef> | undefined): value is HistoryRef {
  return isHex(value?.id, 32) && (value?.from === 'me' || value?.from === 'peer');
}

/** What was said in a chat: its history also holds statuses and covers, which travel as messages and stand beside it. */
export function visibleMessages(messages: readonly ChatMessage[]): ChatMessage[] {
  return messages.filter(({ deleted, statusStory, profileCover }) => !deleted && !statusStory && !profileCover);
}

/** Whether the server still holds this own message for the peer, so that deleting it withdraws it there too. */
export function awaitsPersonalDelivery(message: ChatMessage): boolean {
  return (
    message.from === 'me' &&
    !message.deleted &&
    message.status !== 'delivered' &&
    // Of a file that is still leaving, the peer has seen the card alone: without the sender the rest would never come.
    (!message.readAt || message.status === 'pending') &&
    !message.statusStory &&
    !message.profileCover
  );
}
