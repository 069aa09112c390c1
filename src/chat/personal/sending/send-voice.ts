import { validateSpecialContent } from '@/core/formats/special-content';
import { parseVoice, parseVoiceMetadata, type VoiceMessage } from '@/core/formats/voice-message';
import { removeVoice, saveVoice } from '@/core/storage/media/voice-store';
import { parseMessageOptions } from '@/model/messages/message-options';
import type { ChatMessage, MessageOptions } from '@/model/messages/message-records';
import { prepareSecureChat } from '@/secure/protocol/chat/sending';
import type { OutgoingIntent } from '../../outgoing-intent';
import type { Conversation } from '../conversation/conversation';
import { assertNotCancelled, type OutgoingClaim, withAudience } from './store-own-message';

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
    const claim = this.claimOutgoing('media', given);
    const { intent, place, automatic } = claim;
    try {
      await store(this, claim, recording, parsed);
    } catch (error) {
      place.phase = 'reserved';
      if (automatic || place.cancelRequested) intent.cancel();
      throw error;
    }
    place.phase = 'committed';
    onSaved?.(intent.id);
    await this.retry(intent.id);
  },
};

async function store(
  chat: Conversation,
  claim: OutgoingClaim,
  recording: VoiceMessage,
  options: MessageOptions,
): Promise<void> {
  const { identity, peer } = chat;
  const { id, time } = claim.intent;
  const checkpoint = await prepareSecureChat(identity.publicKey, chat.secureTarget);
  chat.assertOpen();
  assertNotCancelled(claim);
  const message: ChatMessage = {
    id,
    from: 'me',
    text: 'Голосовое сообщение',
    voice: parseVoiceMetadata(recording),
    time,
    status: 'pending',
    ...options,
  };
  try {
    await saveVoice(identity, peer, 'me', id, recording);
    await chat.serialize(async () => {
      assertNotCancelled(claim);
      await chat.appendOutgoing(withAudience(message, checkpoint));
    });
  } catch (error) {
    await removeVoice(identity, peer, 'me', id).catch(() => {});
    throw error;
  }
}
