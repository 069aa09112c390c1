import type { VoiceMessage } from '@/core/formats/voice-message';
import { loadVoice } from '@/core/storage/media/voice-store';
import type { ChatMessage, HistoryRef } from '@/model/messages/message-records';
import type { Conversation } from './conversation';

export const mediaRecordsOperations = {
  /** The recording of a voice message. */
  voiceData(this: Conversation, { id, from, voice }: ChatMessage, signal?: AbortSignal): Promise<VoiceMessage> {
    return loadVoice(this.identity, this.peer, from, id, signal, voice);
  },

  /** Ends what runs for streamed videos whose messages are being deleted. */
  stopStreamedVideos(this: Conversation, messages: readonly HistoryRef[]): void {
    for (const { id, from } of messages) {
      if (from === 'me') {
        this.mediaV2Jobs.get(id)?.cancel();
        this.mediaV2Jobs.delete(id);
      } else this.incomingVideos.cancel(id);
      this.hooks.mediaV2()?.forgetPlayable(id);
    }
  },
};
