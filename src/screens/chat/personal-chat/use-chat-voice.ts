/*
 * Joins the voice recorder to a conversation: a finished recording is sent as a voice message,
 * with the reply being written at that time, into the place taken from `reserveOutgoing`. The
 * conversation is also the recorder's scope.
 */
import type { Conversation } from '@/chat/personal/conversation/conversation';
import type { OutgoingIntent } from '@/chat/personal/conversation/outgoing-places';
import type { MessageActions } from '@/screens/actions/personal/message-actions';
import { useVoiceRecording, type VoiceRecordingControls } from '@/screens/media/recording/use-voice-recording';
import { useCallBusy } from '@/screens/message/media/media-source';
import { awaitLocalMessageSave } from '../composer/submission';

/** Records voice messages for a chat, as answers where one is being written. */
export function useChatVoice(
  conversation: Conversation | undefined,
  actions: Pick<MessageActions, 'replyForSend' | 'clearSavedReply'>,
  isEnabled: boolean,
): VoiceRecordingControls {
  const calling = useCallBusy();
  return useVoiceRecording<OutgoingIntent>(
    async (voice, place) => {
      if (!conversation) throw new Error('Диалог не готов.');
      const replyTo = await actions.replyForSend();
      // The saved reply is cleared only from `onSaved`, before the wait is told of the saving. If
      // sending fails before that, the quote is still there for another try.
      await awaitLocalMessageSave(saved => {
        const onSaved = () => {
          actions.clearSavedReply(replyTo);
          saved();
        };
        return conversation.sendVoice(voice, replyTo && { replyTo }, onSaved, place);
      });
    },
    isEnabled,
    () => conversation?.reserveOutgoing(),
    { pauseOnRelease: true, scope: conversation, calling },
  );
}
