import { tryAll } from '@/chat/try-all';
import { removeAttachment } from '@/core/storage/media/attachment-store';
import { removeVoice } from '@/core/storage/media/voice-store';
import { listSocialLettersFor } from '@/model/letters/letter-store';
import { type ChatMessage, type HistoryRef, historyKey as nameOf } from '@/model/messages/message-records';
import { keyValueStore } from '@/platform/key-value-store';
import type { ChatCore } from '../conversation/chat-core';
import type { Conversation } from '../conversation/conversation';
import { removeMediaV2ReceiveJournal } from '../media/incoming/video-journal';
import { removeMediaV2Resume } from '../media/outgoing/resume-record';

/** What may be stored of a message beside the history. */
export type MessageContent = HistoryRef &
  Pick<ChatMessage, 'reactions' | 'locationPending'> & { attachment?: unknown; voice?: unknown };

/** A chat of whose messages something may be stored beside the history. */
export type ContentOwner = ChatCore & Pick<Conversation, 'deletedMessages' | 'incomingVideos' | 'outgoingVideos'>;

/**
 * Deletes the media of messages, and what waited to be sent of them. Before the history forgets what there was: after a cut
 * the next start finds them in `DeletedMessages`.
 */
export async function removeContent(chat: ContentOwner, messages: readonly MessageContent[]): Promise<void> {
  const { identity, peer } = chat;
  stopStreamedVideos(chat, messages);
  const packets = messages.flatMap(({ from, id, reactions, locationPending }) => [
    ...(from === 'me' ? [id] : []),
    ...(reactions?.me ? [reactions.me.id] : []),
    // The peer must still hear of a stop.
    ...(locationPending?.location ? [locationPending.id] : []),
  ]);
  await removeStableEnvelopes(chat, packets);

  const withMedia = messages.filter(({ attachment, voice }) => attachment || voice);
  // An envelope that came with a message shares its media.
  const letters = withMedia.length ? await listSocialLettersFor(identity) : [];
  const shared = new Set(letters.filter(letter => letter.peer === peer).map(nameOf));
  await tryAll(withMedia, async message => {
    const { from, id, attachment, voice } = message;
    if (shared.has(nameOf(message))) return;
    if (attachment) {
      await removeAttachment(identity, peer, from, id);
      await (from === 'me' ? removeMediaV2Resume(chat, id) : removeMediaV2ReceiveJournal(chat, id));
    }
    if (voice) await removeVoice(identity, peer, from, id);
  });
  chat.deletedMessages.forget(messages);
}

/** Ends what runs for streamed videos whose messages are being deleted. */
export function stopStreamedVideos(
  { incomingVideos, outgoingVideos }: ContentOwner,
  messages: readonly HistoryRef[],
): void {
  for (const { id, from } of messages) (from === 'me' ? outgoingVideos : incomingVideos).cancel(id);
}

/** Packets that nobody sends again need not be kept as they were sealed. */
export function removeStableEnvelopes({ historyKey }: ChatCore, packets: readonly string[]): Promise<void> {
  return keyValueStore.multiRemove(packets.map(id => `${historyKey}:outbox:${id}`));
}
