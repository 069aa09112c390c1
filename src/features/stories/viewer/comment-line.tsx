/*
 * A field with a send button for commenting on a status, beside a button that closes. The words
 * live both in local state, which draws them, and in the `unsent` map, which keeps them when this
 * line is gone. Sending takes them out of the map first and puts them back if it fails.
 */
import { useEffect, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { sendStoryComment } from '@/chat/stories/comment';
import type { ServerStoryEntry } from '@/chat/stories/feed';
import { MESSAGE_TEXT_LIMIT } from '@/core/formats/message-limits';
import { t } from '@/core/i18n/language';
import { keyboard } from '@/platform/keyboard';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { useNotice, useTask } from '@/ui/kit/hooks/use-task';
import { IconButton } from '@/ui/kit/icons/icon-button';
import { SectionText, SectionTextInput } from '@/ui/kit/text/section-text';
import { uiSize } from '@/ui/kit/text/ui-scale';
import { useBegunWords } from '@/ui/kit/windows/unsent-words';
import { PillButton } from './pill-button';
import { onPicture } from './white-text';

type CommentLineProps = {
  hub: Messenger;
  entry: ServerStoryEntry;
  /** What was written about each status and isn't sent, by its id. It outlives this line, which begins anew with its status. */
  unsent: Map<string, string>;
  /** Draws a small picture of the status. */
  preview: () => Promise<string | undefined>;
  /** Meanwhile the status waits. */
  onWriting: (isWriting: boolean) => void;
  /**
   * Called each time the field gains the focus, even when `onWriting` has nothing new to tell
   * because words were already there.
   */
  onFocus: () => void;
  onClose: () => void;
};

/** Words for the author of a status, which go into the chat with them. */
export function CommentLine({ hub, entry, unsent, preview, onWriting, onFocus, onClose }: CommentLineProps) {
  const [text, setText] = useState(() => unsent.get(entry.id) ?? '');
  // Both places are written together: changing the map alone would draw nothing, and the state
  // alone would be lost with this line.
  const write = (next: string) => {
    unsent.set(entry.id, next);
    setText(next);
  };
  const [isFocused, setFocused] = useState(false);
  const [error, say] = useNotice();
  const { isBusy, run } = useTask();
  // While the words are on their way they no longer count as unsent.
  useBegunWords(isBusy ? '' : text);
  const isBlank = text.trim() === '';
  // The steady handler lets the effect below run when `isWriting` changes, not whenever the parent
  // passes a new function.
  const tell = useSteadyHandler(onWriting);
  // Words left in the field keep the status waiting even without the focus, and so does a comment
  // that is still being sent.
  const isWriting = isFocused || !isBlank || isBusy;
  useEffect(() => tell(isWriting), [tell, isWriting]);

  const send = () => {
    // The send key of the keyboard comes here too, and isn't held back by the disabled button.
    if (isBlank) return;
    void run(async () => {
      // Removed before the sending starts, so that a line opened anew for this status meanwhile
      // doesn't offer the same words again.
      unsent.delete(entry.id);
      try {
        await sendStoryComment(hub, entry, text, preview);
      } catch (failure) {
        // `text` is still what was sent, since the field can't be edited meanwhile. The map gets
        // it back even if this line has left the screen, and rethrowing lets the task report the
        // failure.
        write(text);
        throw failure;
      }
      // Only the state is left to clear, as the map lost its entry before sending.
      setText('');
      keyboard.dismiss();
    }, say);
  };
  return (
    <>
      <View style={onPicture.row}>
        <View style={styles.field}>
          <SectionTextInput
            accessibilityLabel={t('Комментарий к истории')}
            placeholder={t('Добавить комментарий…')}
            placeholderTextColor="#ffffffb3"
            value={text}
            maxLength={MESSAGE_TEXT_LIMIT}
            editable={!isBusy}
            returnKeyType="send"
            onChangeText={write}
            onFocus={() => {
              setFocused(true);
              onFocus();
            }}
            onBlur={() => setFocused(false)}
            onSubmitEditing={send}
            style={styles.input}
          />
          <IconButton
            icon="send"
            size={22}
            color="#ffffff"
            label={t('Отправить комментарий')}
            disabled={isBlank || isBusy}
            onPress={send}
            style={(isBlank || isBusy) && onPicture.faded}
          />
        </View>
        <PillButton label={t('Закрыть')} onPress={onClose} />
      </View>
      {error && (
        <SectionText accessibilityRole="alert" style={[onPicture.text, onPicture.centred]}>
          {t(error.text)}
        </SectionText>
      )}
    </>
  );
}

const styles = StyleSheet.create({
  field: {
    flex: 1,
    flexDirection: 'row',
    alignItems: 'center',
    borderWidth: 1,
    borderColor: '#ffffff80',
    borderRadius: uiSize(22),
    backgroundColor: '#00000059',
  },
  input: {
    flex: 1,
    minWidth: 0,
    minHeight: uiSize(44),
    paddingLeft: uiSize(16),
    fontSize: uiSize(15),
    color: '#ffffff',
  },
});
