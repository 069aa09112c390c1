import { type RefObject, useEffect, useState } from 'react';
import { usePart } from '@/basics/use-part';
import { awaitLocalMessageSave } from '@/chat/local-save';
import type { OpenChat } from '@/chat/open-chat';
import type { OutgoingIntent } from '@/chat/outgoing-intent';
import { MESSAGE_TOO_LONG } from '@/core/formats/message-limits';
import { failureText } from '@/core/i18n/failure-text';
import { t } from '@/core/i18n/language';
import type { ReplyReference } from '@/model/messages/message-records';
import type { ChatTargetKey } from '@/model/messages/unsent/drafts';
import { useVoiceRecording, type VoiceRecordingControls } from '@/screens/media/recording/use-voice-recording';
import { useCallBusy } from '@/screens/shell/messenger-context';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { useBackRequest } from '@/ui/kit/windows/back-request';
import type { GrowingMessageInputHandle } from './growing-input';
import { createComposerSubmission } from './submission';
import { useComposerDraft } from './use-composer-draft';
import type { useChatTyping } from './use-typing';

const FAILED = 'Не получилось. Повторите попытку.';

export type ReplyDraft = {
  replyForSend: () => Promise<ReplyReference | undefined>;
  clearSavedReply: (sent: ReplyReference | undefined) => void;
};

type ComposerOptions = {
  chat: OpenChat | undefined;
  owner: string | undefined;
  target: ChatTargetKey;
  input: RefObject<GrowingMessageInputHandle | null>;
  replies: ReplyDraft;
  typing: Pick<ReturnType<typeof useChatTyping>, 'change' | 'stop'>;
  /** Nothing covers the chat, and no messages are being selected. */
  isFree: boolean;
  canWrite: boolean;
  /** The text stands among the messages. */
  onAccepted: () => void;
  /** Gets why a text could not be taken or sent, translated; the empty text with each new attempt to send. */
  onFailure: (text: string) => void;
};

export type Composer = ReturnType<typeof useComposer>;

/** What is being written, spoken and attached in an open chat. */
export function useComposer(options: ComposerOptions) {
  const { chat, owner, target, input, replies, typing, isFree, canWrite, onAccepted, onFailure } = options;
  const draft = useComposerDraft(owner, target);
  const [isEmojiOpen, setEmojiOpen] = useState(false);
  const [attaching, setAttaching] = useState<'files' | 'reel'>();
  useEffect(() => {
    if (!isFree) setEmojiOpen(false);
  }, [isFree]);
  useBackRequest(isEmojiOpen, () => setEmojiOpen(false));
  const [submit] = useState(createComposerSubmission);
  const voice = useChatVoice(chat, replies, isFree && canWrite);

  const send = async (final: string, release: () => void) => {
    if (!chat) return;
    if (final !== draft.read()) draft.setText(final);
    const checkpoint = draft.checkpoint();
    const replyTo = await replies.replyForSend();
    onFailure('');
    let isAccepted = false;
    const sending = awaitLocalMessageSave(saved => {
      const onSaved = () => {
        void draft.sent(checkpoint);
        saved();
      };
      const accepted = (id: string) => {
        isAccepted = true;
        draft.clearAccepted(checkpoint, () => chat.stagedText(id));
        release();
        typing.stop();
        setEmojiOpen(false);
        replies.clearSavedReply(replyTo);
        onAccepted();
      };
      return chat.sendText(
        final,
        onSaved,
        replyTo && { replyTo },
        checkpoint && {
          draft: checkpoint,
          preserve: (keep, discard) => draft.preserveAccepted(checkpoint, keep, discard),
          accepted,
        },
      );
    });
    await sending.catch(failure => {
      // From then on the message says by itself what went wrong.
      if (!isAccepted) throw failure;
    });
  };

  return {
    input,
    draft,
    /** Why the draft can't be read or stored, in Russian. */
    error: usePart(draft, ({ error }) => error),
    voice,
    isVoiceBusy: voice.starting || voice.hasRecording || voice.processing,
    isEmojiOpen,
    setEmojiOpen,
    attaching,
    /** Opens the choice of files or the recorder of round videos; without an argument it closes. */
    attach: useSteadyHandler((what?: 'files' | 'reel') => {
      if (what) {
        input.current?.blur();
        setEmojiOpen(false);
      }
      setAttaching(what);
    }),
    /** The user turns to the messages. */
    putAway: useSteadyHandler(() => {
      input.current?.blur();
      setEmojiOpen(false);
    }),
    change: useSteadyHandler((next: string) => {
      typing.change(next);
      draft.setText(next);
    }),
    /** A text doesn't fit into a message. */
    refuse: useSteadyHandler(() => onFailure(t(MESSAGE_TOO_LONG))),
    clear: useSteadyHandler(() => draft.setText('')),
    send: useSteadyHandler(() =>
      submit(() => input.current?.finishForSend(), send).catch(failure => onFailure(t(failureText(failure, FAILED)))),
    ),
  };
}

/** Records voice messages for a chat, as answers where one is being written. */
function useChatVoice(
  chat: OpenChat | undefined,
  { replyForSend, clearSavedReply }: ReplyDraft,
  isEnabled: boolean,
): VoiceRecordingControls {
  const calling = useCallBusy();
  return useVoiceRecording<OutgoingIntent>(
    async (voice, place) => {
      if (!chat) throw new Error('Диалог не готов.');
      const replyTo = await replyForSend();
      await awaitLocalMessageSave(saved => {
        const onSaved = () => {
          clearSavedReply(replyTo);
          saved();
        };
        return chat.sendVoice(voice, replyTo && { replyTo }, onSaved, place);
      });
    },
    isEnabled,
    () => chat?.reserveOutgoing(),
    { pauseOnRelease: true, scope: chat, calling },
  );
}
