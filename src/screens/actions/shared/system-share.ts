import { useEffect, useState } from 'react';
import { failureText } from '@/core/i18n/failure-text';
import type { MediaSource } from '@/core/storage/cache/media-resource-loading';
import type { ChatMessage } from '@/model/messages/message-records';
import { type MessageShare, prepareMessageShare } from '@/screens/actions/share/message-share';

export type MessageSystemShareState = { value?: MessageShare; error?: string };

/** Prepares the message of an open menu for other apps, and gives that up when the menu closes or moves on. */
export function useMessageSystemShare(
  source: MediaSource | undefined,
  message: ChatMessage | undefined,
): MessageSystemShareState {
  const [prepared, setPrepared] = useState<MessageSystemShareState & { message: ChatMessage }>();
  useEffect(() => {
    if (!message) return;
    let isCurrent = true;
    let dispose = () => {};
    prepareMessageShare(source, message).then(
      value => {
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
  return message && prepared?.message === message ? prepared : {};
}
