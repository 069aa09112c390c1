/*
 * Turns a stored message into a packet and hands it to the transport. Attachments go through
 * `uploadFile`, whose result is passed on; voice and text are transmitted here and return false.
 * Every packet is given the id and time of the message, so a repeated attempt describes the same
 * message.
 */
import { loadVoiceForSend } from '@/core/storage/media/voice-store';
import { locationWords } from '@/model/messages/live-location';
import { parseMessageOptions } from '@/model/messages/message-options';
import type { ChatMessage } from '@/model/messages/message-records';
import type { ReelSendHandle } from '../../media/transfer/send-progress';
import { removeStableEnvelopes } from '../changes/message-content';
import type { ChatCore } from '../conversation/chat-core';
import type { Conversation } from '../conversation/conversation';
import { uploadFile } from '../media/outgoing/file-upload';

/** Sends a message with all that belongs to it. True when the peer has it already. */
export async function sendWaiting(
  chat: ChatCore & Pick<Conversation, 'locations'>,
  message: ChatMessage,
  signal: AbortSignal | undefined,
  published: (() => void) | undefined,
  progress: ReelSendHandle | undefined,
): Promise<boolean> {
  const { id, time, text, voice, attachment, locationInitial } = message;
  const options = parseMessageOptions(message, undefined, Number.POSITIVE_INFINITY);
  if (attachment) {
    const packet = { ...chat.packet('attachment', { attachment, ...options }, id), time };
    return uploadFile(chat, message, packet, signal, published, progress);
  }
  progress?.publishing();
  if (locationInitial) options.location = locationInitial;
  // The history has only the metadata, so the audio is loaded from the device for each attempt.
  const recording = voice && (await loadVoiceForSend(chat.identity, chat.peer, 'me', id, signal));
  const packet = recording
    ? chat.packet('voice', { voice: recording, ...options }, id)
    : chat.packet('text', { text, ...options }, id);
  await chat.transmit({ ...packet, time }, signal);
  // A place doesn't leave after its end. What was written with it still does.
  if (locationInitial && locationWords(text) && !(await chat.locations.locationPacketAllowed(packet))) {
    // The location is dropped and the words go out as a plain text under the same id. Envelopes
    // kept for that id belong to the packet with the location, so they are removed first.
    const { location: _, ...others } = options;
    await removeStableEnvelopes(chat, [id]);
    await chat.transmit({ ...chat.packet('text', { text, ...others }, id), time }, signal);
  }
  return false;
}
