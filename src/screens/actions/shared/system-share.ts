/*
 * Prepares a message for the system's share menu and for saving its file, and offers both as tasks
 * of `work`. Preparing starts once the menu has rendered, so `share` and `save` use a value that
 * is already there; until then both are reported as impossible. A failure to prepare comes back as
 * `error`, while failures of the two tasks are thrown into `work.run`.
 */
import { useEffect, useState } from 'react';
import { failureText } from '@/core/i18n/failure-text';
import { t } from '@/core/i18n/language';
import type { MediaSource } from '@/core/storage/cache/media-resource-loading';
import type { AnyMessage, ChatMessage } from '@/model/messages/message-records';
import { type MessageShare, prepareMessageShare } from '@/screens/actions/share/message-share';
import { NO_GALLERY_ACCESS } from '@/screens/media/resource/external-copy';
import { streamedVideoState } from '@/screens/message/media/streamed-video';
import type { ChatActions } from './chat-actions';

/** Hands the message of an open menu over to other apps, or its file to the device. */
export function useMessageSystemShare<Message extends AnyMessage>(
  { work, media, closeMenu }: ChatActions<Message>,
  message: Message,
) {
  // A file may come while its menu is open.
  const isUnfinished = message.mediaDownload || streamedVideoState(message);
  // An unfinished message is looked up again on each render, so preparing starts anew when its
  // record in the list is replaced.
  const { value: prepared, error = '' } = usePreparedShare(media, isUnfinished ? work.currentOf(message) : message);
  return {
    canShare: !!prepared,
    canSave: !!prepared?.save,
    /** Why neither is possible, in Russian. */
    error,
    share: () =>
      work.run(async () => {
        // A failure throws past `closeMenu`, so the menu stays open.
        await prepared?.share().catch(() => {
          throw new Error('Не удалось открыть меню отправки. Повторите попытку.');
        });
        closeMenu();
      }),
    save: () =>
      work.run(async () => {
        const isSaved = await prepared?.save?.().catch(({ message }: Error) => {
          throw new Error(message === NO_GALLERY_ACCESS ? message : 'Не удалось сохранить файл. Повторите попытку.');
        });
        closeMenu();
        // Without a true result the menu closes and nothing is said.
        if (isSaved) work.say(t('Сохранено'));
      }),
  };
}

type MessageSystemShareState = { value?: MessageShare; error?: string };

/** Prepares the message for other apps, and gives that up when its menu closes or moves on. */
function usePreparedShare(source: MediaSource | undefined, message: ChatMessage | undefined): MessageSystemShareState {
  const [prepared, setPrepared] = useState<MessageSystemShareState & { message: ChatMessage }>();
  useEffect(() => {
    if (!message) return;
    let isCurrent = true;
    let dispose = () => {};
    prepareMessageShare(source, message).then(
      value => {
        // Came after the cleanup, which therefore had nothing to dispose of; it is done here
        // instead.
        if (!isCurrent) return value.dispose();
        dispose = value.dispose;
        setPrepared({ message, value });
      },
      error => {
        const text = failureText(error, 'Не удалось открыть меню отправки. Повторите попытку.');
        if (isCurrent) setPrepared({ message, error: text });
      },
    );
    return () => {
      isCurrent = false;
      dispose();
    };
  }, [source, message]);
  // For one render after a change, the state still belongs to the previous message; the comparison
  // keeps that from being offered.
  return message && prepared?.message === message ? prepared : {};
}
