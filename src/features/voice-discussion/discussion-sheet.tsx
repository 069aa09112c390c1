/*
 * Ties listening and composing together around one moment of a voice message. useListening holds
 * the position and the question to be answered, momentOf turns these into the target that the
 * compose card shows, and text as well as speech goes out through `send`, which silences the
 * player first. When the discussion changes, the player is told so, and if the question to be
 * answered has gone, the composer drops what was being recorded for it.
 */
import { useEffect, useRef } from 'react';
import type { TextInput } from 'react-native';
import type { OpenChat } from '@/chat/open-chat';
import { t } from '@/core/i18n/language';
import { entryKey } from '@/model/activities/packet-text';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { askToDiscard } from '@/ui/kit/windows/ask-to-discard';
import { NativeSheet } from '@/ui/kit/windows/native-sheet';
import { ComposeCard } from './compose-card';
import type { VoiceDiscussionMoment, VoiceDiscussionThread } from './discussion-index';
import { PlayerCard } from './player-card';
import { InsertionCard, QuestionList } from './question-cards';
import { useListening } from './use-listening';
import { type SendToMoment, useMomentComposer } from './use-moment-composer';

export const UNAVAILABLE = 'Этот разговор сейчас недоступен.';

type VoiceDiscussionSheetProps = {
  chat: OpenChat;
  /** As it is now. */
  thread: VoiceDiscussionThread;
  /** Where it was opened. */
  atMs: number;
  question: string | undefined;
  nameOf: (publicKey: string) => string;
  onSend: SendToMoment;
  onClose: () => void;
};

/** A voice message, and what people ask and answer about its moments. */
export function VoiceDiscussionSheet(props: VoiceDiscussionSheetProps) {
  const { chat, thread, nameOf, onSend, onClose } = props;
  const player = useListening(props);
  const { listening, insertion } = player;
  const moment = momentOf(thread, player);
  const send: SendToMoment = (...words) => {
    // Stops the sound without touching the stored moment, so the words still go where the card
    // says.
    listening.hush();
    return onSend(...words);
  };
  const speakHere = () => {
    // The player must rest before the moment is read: this stores where the voice message has come
    // to. `moment` above is from the last render and may lag behind, so the state is asked again.
    // Chosen at 2000 and heard up to 7500, it gives 7000; a question being answered keeps its own
    // moment.
    listening.rest();
    return momentOf(thread, listening.current());
  };
  const composer = useMomentComposer({ chat, moment, onSend: send, onSpeak: speakHere });
  const { isLocked } = composer;
  const close = () => {
    // A recording is asked about here, while a typed draft is handed to useUnsentWords by the
    // composer.
    if (composer.recorder.hasRecording) askToDiscard(onClose);
    else onClose();
  };
  const field = useRef<TextInput>(null);

  // False means that the question to be answered is gone. The next render then makes a moment
  // without a question, and the reason tells the user why the target changed.
  const follow = useSteadyHandler(() => {
    if (!listening.follow()) composer.drop('Вопрос, на который вы отвечали, удалён. Теперь вы спрашиваете сами.');
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: told of every change of the discussion
  useEffect(follow, [follow, thread]);

  const shared = { listening, nameOf, isLocked };
  return (
    <NativeSheet title={t('Разговор внутри голоса')} busy={composer.isBusy} onClose={close}>
      <PlayerCard thread={thread} author={nameOf(thread.root.author)} player={player} isLocked={isLocked} />
      {insertion && <InsertionCard {...shared} insertion={insertion} />}
      <QuestionList
        {...shared}
        thread={thread}
        chosen={player.question}
        // Below a long list nobody would see what the answer is written in.
        onAnswer={() => field.current?.focus()}
      />
      <ComposeCard field={field} moment={moment} composer={composer} onAsk={listening.ask} onWrite={listening.pause} />
    </NativeSheet>
  );
}

/** What people see as the target of their words, and where these go. */
function momentOf(
  { root, questions }: VoiceDiscussionThread,
  { atMs, question }: { atMs: number; question: string | undefined },
): VoiceDiscussionMoment {
  // A found question brings its own moment, whatever the player stands at. With no key, or a key
  // that no longer matches, the position is cut to a whole second: 7500 becomes 7000.
  const asked = questions.find(({ entry }) => entryKey(entry) === question);
  return asked ? { root, atMs: asked.atMs, question: asked.entry } : { root, atMs: Math.floor(atMs / 1000) * 1000 };
}
