/*
 * Joins the parts of the composer: the preview of the answered message, the voice notice, the row
 * with the field, and the emoji panel. The state comes from `composer`; only the error of the
 * emoji panel is kept here. Its main work is to let the keyboard and the panel take turns, by
 * focusing or blurring the field through the `input` handle whenever the panel closes or opens.
 */
import { MESSAGE_TOO_LONG } from '@/core/formats/message-limits';
import type { ReplyReference } from '@/model/messages/message-records';
import { MessageReplyPreview } from '@/screens/actions/shared/reply-preview';
import { usePassingText } from '@/ui/kit/notices/use-passing-text';
import { VoiceNotice } from '../notices/voice-notice';
import { ComposerRow } from './composer-row';
import { ComposerEmojis } from './emoji-panel';
import type { Composer } from './use-composer';

type ChatComposerProps = {
  composer: Composer;
  canWrite: boolean;
  /** Translated. */
  placeholder: string;
  /** Round videos can be sent. */
  hasReels: boolean;
  /** A hint speaks of the “+”: it offers what two people do together, too. */
  explainsActions?: boolean;
  /**
   * Undefined when nothing is being answered; the preview is then left out.
   */
  reply: ReplyReference | undefined;
  /** Who wrote what is being answered. */
  replyAuthor: string;
  onCancelReply: () => void;
  onFocus: () => void;
};

/** The lower end of an open chat: what is being answered, and the answer. */
export function ChatComposer({
  composer,
  canWrite,
  placeholder,
  hasReels,
  explainsActions = false,
  reply,
  replyAuthor,
  onCancelReply,
  onFocus,
}: ChatComposerProps) {
  const { input, voice, isEmojiOpen, setEmojiOpen, attaching, attach } = composer;
  const [emojiError, setEmojiError] = usePassingText();
  return (
    <>
      {reply && (
        <MessageReplyPreview reply={reply} peerKey={reply.author} peerName={replyAuthor} onCancel={onCancelReply} />
      )}
      <VoiceNotice voice={voice} />
      <ComposerRow
        input={input}
        draft={composer.draft}
        canMessage={canWrite}
        isEmojiOpen={isEmojiOpen}
        isAttaching={attaching === 'files'}
        placeholder={placeholder}
        onChangeText={composer.change}
        onTooLong={composer.refuse}
        onFocus={() => {
          // Focus brings up the keyboard, which takes the place of the panel.
          setEmojiOpen(false);
          onFocus();
        }}
        onEmoji={() => {
          // An error from the last time must not greet whoever opens the panel again.
          setEmojiError('');
          setEmojiOpen(!isEmojiOpen);
          // `isEmojiOpen` is still the value from before the press: true means that the panel is
          // closing now, so the field gets the keyboard back.
          if (isEmojiOpen) input.current?.focus();
          else input.current?.blur();
        }}
        explainsActions={explainsActions}
        onAttach={() => attach('files')}
        onReel={hasReels ? () => attach('reel') : undefined}
        onSend={composer.send}
        voice={voice}
        onRecord={() => {
          // A recording takes the field out of the row, and the panel would have nowhere to
          // insert.
          setEmojiOpen(false);
          voice.start();
        }}
      />
      {isEmojiOpen && (
        <ComposerEmojis
          error={emojiError}
          onClose={() => {
            setEmojiOpen(false);
            input.current?.focus();
          }}
          onPick={emoji => {
            // False when the text would grow too long, undefined when there is no field. Either
            // way the panel stays open, because the notice is drawn inside it.
            const fits = input.current?.insert(emoji);
            setEmojiError(fits ? '' : MESSAGE_TOO_LONG);
            if (fits) setEmojiOpen(false);
          }}
        />
      )}
    </>
  );
}
