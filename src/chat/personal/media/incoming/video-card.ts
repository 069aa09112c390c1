import { timeInChat } from '@/model/messages/arrival-time';
import { findMessage } from '@/model/messages/history-merge';
import type { ChatMessage } from '@/model/messages/message-records';
import type { MediaV2ReceiveJournal } from '../../../media/streaming/receive-journal';
import type { ChatCore } from '../../conversation/chat-core';

/** The message of an incoming video, unless it was deleted. */
export function incomingCard({ messages }: ChatCore, id: string): ChatMessage | undefined {
  const card = findMessage(messages, { id, from: 'peer' });
  return card?.deleted ? undefined : card;
}

/** Whether the whole video is on this device. */
export function isComplete({ mediaV2, mediaDownload }: ChatMessage): boolean {
  return mediaV2?.state === 'final' && !mediaDownload;
}

/** Whether a video is still to be fetched, as far as anybody knows. */
export function isAwaited({ from, deleted, mediaV2, mediaDownload, mediaV2Unavailable }: ChatMessage): boolean {
  return from === 'peer' && !deleted && mediaV2?.state === 'open' && !!mediaDownload && !mediaV2Unavailable;
}

/** Whether a journal was written for the message of this card. */
export function isOfMessage(journal: MediaV2ReceiveJournal, { time, secureRoom, secureSender }: ChatMessage): boolean {
  const { room, senderDevice } = journal.kind === 'secure' ? journal.descriptor : {};
  return time === timeInChat(journal.time, time) && secureRoom === room && secureSender === senderDevice;
}

/** Whether it also describes the video that the card shows. */
export function isJournalOf(journal: MediaV2ReceiveJournal, card: ChatMessage): boolean {
  const { attachment, manifest } = journal;
  return (
    isOfMessage(journal, card) &&
    card.attachment?.name === attachment.name &&
    card.attachment.bytes === attachment.bytes &&
    card.mediaV2?.sourceBytes === manifest.sourceBytes &&
    card.mediaV2.durationMs === manifest.durationMs
  );
}

/** Says that a message has come, for notices and the badge. Never fails. */
export async function tellProcessed({ hooks }: ChatCore, id: string): Promise<void> {
  try {
    await hooks.processed(id);
  } catch {}
}
