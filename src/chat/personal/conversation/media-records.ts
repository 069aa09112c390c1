import type { VoiceMessage } from '@/core/formats/voice-message';
import { loadVoice } from '@/core/storage/media/voice-store';
import type { ChatMessage } from '@/model/messages/message-records';
import type { Conversation } from './conversation';

export const mediaRecordsOperations = {
  /** The recording of a voice message. */
  voiceData(this: Conversation, { id, from, voice }: ChatMessage, signal?: AbortSignal): Promise<VoiceMessage> {
    return loadVoice(this.identity, this.peer, from, id, signal, voice);
  },
};
