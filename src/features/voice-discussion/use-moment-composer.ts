/*
 * Holds a text or a recording for one moment until it is stored in the chat. Text goes to the
 * moment of the current render, speech to the one fixed when the recording began. Both end in
 * `onSend`; success sets `isSaved`, and a failed text send leaves its message in `error`.
 * `isLocked` tells the other cards to keep the target still.
 */
import { useRef, useState } from 'react';
import type { OpenChat } from '@/chat/open-chat';
import type { OutgoingIntent } from '@/chat/outgoing-intent';
import type { VoiceMessage } from '@/core/formats/voice-message';
import { useVoiceRecording } from '@/screens/media/recording/use-voice-recording';
import { useCallBusy } from '@/screens/shell/messenger-context';
import { useTask } from '@/ui/kit/hooks/use-task';
import { useUnsentWords } from '@/ui/kit/windows/unsent-words';
import type { VoiceDiscussionMoment } from './discussion-index';

export type MomentContent = { text: string } | { voice: VoiceMessage; place: OutgoingIntent | undefined };
/** Resolves once the message is stored. */
export type SendToMoment = (moment: VoiceDiscussionMoment, content: MomentContent) => Promise<void>;

type ComposerOptions = {
  chat: OpenChat;
  moment: VoiceDiscussionMoment;
  onSend: SendToMoment;
  /** The user begins to speak: gives the moment for that. */
  onSpeak: () => VoiceDiscussionMoment;
};

/** A question or an answer, until it is in the chat. */
export function useMomentComposer({ chat, moment, onSend, onSpeak }: ComposerOptions) {
  const [isSpoken, setSpoken] = useState(false);
  const [draft, setDraft] = useState('');
  const [isSaved, setSaved] = useState(false);
  const [error, setError] = useState('');
  const { isBusy: isSending, run } = useTask();
  /** What is spoken belongs there, and never goes anywhere else. */
  const spokenFor = useRef(moment);
  const recorder = useVoiceRecording<OutgoingIntent>(
    async (voice, place) => {
      // `moment` follows the player and may have moved on since the user began to speak.
      await onSend(spokenFor.current, { voice, place });
      setSaved(true);
    },
    !isSending,
    () => chat.reserveOutgoing(),
    { pauseOnRelease: true, scope: chat, calling: useCallBusy() },
  );
  // Words being sent no longer count as unsent. If sending fails, the draft is still there and
  // counts again.
  useUnsentWords(isSending ? '' : draft);
  // A recording that merely waits locks the target too, though it doesn't make the composer busy.
  const isLocked = isSending || recorder.starting || recorder.hasRecording || recorder.processing;
  const begin = () => {
    setSaved(false);
    setError('');
  };
  return {
    isSpoken,
    speak: setSpoken,
    draft,
    write(text: string) {
      setSaved(false);
      setDraft(text);
    },
    recorder: {
      ...recorder,
      start() {
        const here = onSpeak();
        begin();
        // Going on with a recording keeps its first moment: begun at 7000, it stays there wherever
        // the player stands now.
        if (!recorder.hasRecording) spokenFor.current = here;
        recorder.start();
      },
    },
    isLocked,
    isSending,
    /** It can't be left now. */
    isBusy: isSending || recorder.processing,
    isSaved,
    error: error || recorder.error,
    // The draft is emptied only after `onSend` has resolved, so a failure leaves the text for
    // another try.
    send: () =>
      void run(async () => {
        begin();
        await onSend(moment, { text: draft.trim() });
        setDraft('');
        setSaved(true);
      }, setError),
    /** The question has gone that was being answered. */
    drop(reason: string) {
      // The recording was meant for the question that has gone. A typed draft stays.
      recorder.cancel();
      setError(reason);
    },
  };
}
