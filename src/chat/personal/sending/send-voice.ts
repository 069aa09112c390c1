/*
 * Checks a recording, stores its file and then its message on the device, and sends it from there.
 * The message carries only the metadata of the recording; the audio itself is kept by the voice
 * store under the same id.
 */
import { validateSpecialContent } from '@/core/formats/special-content';
import { parseVoice, parseVoiceMetadata, type VoiceMessage } from '@/core/formats/voice-message';
import { removeVoice, saveVoice } from '@/core/storage/media/voice-store';
import { parseMessageOptions } from '@/model/messages/message-options';
import type { ChatMessage, MessageOptions } from '@/model/messages/message-records';
import type { OutgoingIntent } from '../../outgoing-intent';
import type { ChatCore } from '../conversation/chat-core';
import type { Conversation } from '../conversation/conversation';
import { storeMessage } from './store-message';

/**
 * Like `sendText`, for a recording. `given` is the place that was taken when the recording began: after a failure it is
 * still held, so that the recording can be sent again.
 */
export async function sendVoice(
  chat: ChatCore & Pick<Conversation, 'places'>,
  voice: VoiceMessage,
  options: MessageOptions = {},
  onSaved?: (id: string) => void,
  given?: OutgoingIntent,
): Promise<void> {
  chat.assertOpen();
  const recording = parseVoice(voice);
  const parsed = parseMessageOptions(options);
  validateSpecialContent(parsed, 'voice');
  // All checks come before this, so a refused recording takes no new place. The lane is separate
  // from that of texts, which can leave while a recording waits.
  const intent = given ?? chat.places.reserveOutgoingLane('media');
  const { id, time } = intent;
  const message: ChatMessage = {
    id,
    from: 'me',
    text: 'Голосовое сообщение',
    voice: parseVoiceMetadata(recording),
    time,
    status: 'pending',
    ...parsed,
  };
  const { identity, peer } = chat;
  const files = {
    save: () => saveVoice(identity, peer, 'me', id, recording),
    remove: () => removeVoice(identity, peer, 'me', id),
  };
  // With `!given`, a place taken just above is given up when storing fails, while the caller's own
  // stays reserved for another try.
  await chat.places.store(intent, !given, check => storeMessage(chat, message, check, files));
  onSaved?.(id);
  await chat.retry(id);
}
