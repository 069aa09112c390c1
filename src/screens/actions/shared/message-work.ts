import { useState } from 'react';
import type { OpenChat } from '@/chat/open-chat';
import { t } from '@/core/i18n/language';
import { type AnyMessage, keyInChat, type MessageRef } from '@/model/messages/message-records';
import { useTask } from '@/ui/kit/hooks/use-task';
import { usePassingText } from '@/ui/kit/notices/use-passing-text';

const NOTICE_MS = 3500;

type MessageWorkOptions<Message> = {
  chat: OpenChat | undefined;
  /** As they are shown. */
  messages: readonly Message[];
  /** The history is loaded. */
  isReady: boolean;
  /** Closes whatever lies over the chat for its messages. */
  closeWindows: () => void;
};

export type MessageWork<Message extends AnyMessage> = ReturnType<typeof useMessageWork<Message>>;

/** The messages of an open chat, and one thing at a time that the user does with them. */
export function useMessageWork<Message extends AnyMessage>(options: MessageWorkOptions<Message>) {
  const { chat, messages, isReady, closeWindows } = options;
  const { isBusy, run } = useTask();
  const [error, setError] = useState('');
  const [notice, say] = usePassingText(NOTICE_MS);
  const fail = (text: string) => setError(t(text));
  /** The history doesn't hold it yet: nothing can refer to it, but it can be copied and taken back. */
  const isStaged = ({ id }: Pick<MessageRef, 'id'>) => !!chat?.stagedText(id);
  /** Deleted since it was chosen, by whomever, or cleared away: nothing shows, quotes, copies or forwards it any more. */
  const isGone = (ref: MessageRef) => {
    const current = chat?.messageOf(ref);
    return isReady && !isStaged(ref) && (!current || !!current.deleted);
  };
  return {
    chat,
    messages,
    isStaged,
    isGone,
    isThere: (message: AnyMessage) => !chat || !isGone({ author: chat.authorOf(message), id: message.id }),
    /** A message as it is now; nothing once it has left the history. */
    currentOf(message: AnyMessage): Message | undefined {
      const key = keyInChat(message);
      return messages.find(each => keyInChat(each) === key);
    },
    connected(): OpenChat {
      if (!chat) throw new Error('Диалог не готов.');
      return chat;
    },
    isBusy,
    /** Why the last thing failed, translated. */
    error,
    fail,
    /** What is said in passing, translated. */
    notice,
    say,
    /** Runs `task` with everything else disabled, and says why it failed. */
    run: (task: () => Promise<void>, failure = '') => run(task, fail, failure),
    /** Ends what was begun, so that something else can begin. */
    clear() {
      closeWindows();
      setError('');
    },
  };
}
