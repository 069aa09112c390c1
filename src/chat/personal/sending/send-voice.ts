import { validateSpecialContent } from '@/core/formats/special-content';
import { parseVoice, parseVoiceMetadata, type VoiceMessage } from '@/core/formats/voice-message';
import { removeVoice, saveVoice } from '@/core/storage/media/voice-store';
import { parseMessageOptions } from '@/model/messages/message-options';
import type { ChatMessage, MessageOptions } from '@/model/messages/message-records';
import type { OutgoingIntent } from '../../outgoing-intent';
import type { Conversation } from '../conversation/conversation';
import { storeMessage } from './store-message';

export const sendVoiceOperations = {
  /**
   * Like `sendText`, for a recording. `given` is the place that was taken when the recording began: after a failure it is
   * still held, so that the recording can be sent again.
   */
  async sendVoice(
    this: Conversation,
    voice: VoiceMessage,
    options: MessageOptions = {},
    onSaved?: (id: string) => void,
    given?: OutgoingIntent,
  ): Promise<void> {
    this.assertOpen();
    const recording = parseVoice(voice);
    const parsed = parseMessageOptions(options);
    validateSpecialContent(parsed, 'voice');
    const intent = given ?? this.places.take('media');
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
    const { identity, peer } = this;
    const files = {
      save: () => saveVoice(identity, peer, 'me', id, recording),
      remove: () => removeVoice(identity, peer, 'me', id),
    };
    await this.places.store(intent, !given, check => storeMessage(this, message, check, files));
    onSaved?.(id);
    await this.retry(id);
  },
};
