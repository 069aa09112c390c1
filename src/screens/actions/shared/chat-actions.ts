import { useState } from 'react';
import type { OpenChat } from '@/chat/open-chat';
import { failureText } from '@/core/i18n/failure-text';
import { t } from '@/core/i18n/language';
import { isConnectionNotice } from '@/core/i18n/readable-errors';
import type { MediaSource } from '@/core/storage/cache/media-resource-loading';
import { writtenText } from '@/model/activities/packet-text';
import type { AnyMessage } from '@/model/messages/message-records';
import type { ReactionValue } from '@/model/messages/reactions';
import { copyMessageText } from '@/screens/actions/files/copy-files';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { useForwarding } from './forwarding';
import { useMessageDeletion } from './message-deletion';
import { useMessageSelection } from './message-selection';
import { useMessageWork } from './message-work';
import { useReplyDraft } from './reply-draft';

type ChatActionsOptions<Message> = {
  chat: OpenChat | undefined;
  /** As they are shown. */
  messages: readonly Message[];
  /** What is stored of the media, before the chat is connected. */
  stored?: MediaSource;
  /** The history is loaded. */
  isReady: boolean;
  isReadOnly?: boolean;
  focusComposer: () => void;
  /** What is said after a deletion for all, in Russian. */
  deletedForAll: string;
  onDeletionFailure?: () => void;
};

/** What a user does with the messages of an open chat, for overlays and bars. */
export type ChatActions<Message extends AnyMessage> = ReturnType<typeof useChatActions<Message>>;

/** What the user does with the messages of one open chat, one thing at a time. */
export function useChatActions<Message extends AnyMessage>(options: ChatActionsOptions<Message>) {
  const { chat, messages, isReady, isReadOnly = false } = options;
  /** The message whose menu is open, and what shows its medium full screen. */
  const [opened, setMenu] = useState<{ message: Message; preview: (() => void) | undefined }>();
  const closeMenu = () => setMenu(undefined);
  const work = useMessageWork<Message>({
    chat,
    messages,
    isReady,
    closeWindows() {
      closeMenu();
      deletion.end();
      forwarding.end();
    },
  });
  const menu = opened && work.isThere(opened.message) ? opened : undefined;
  const selection = useMessageSelection(messages);
  const replies = useReplyDraft(chat, work.isGone);
  const deletion = useMessageDeletion(work, {
    deletedForAll: options.deletedForAll,
    onDeleted: selection.cancelSelection,
    onFailure: options.onDeletionFailure,
  });
  const forwarding = useForwarding(work, { isReady, onSent: selection.cancelSelection });

  return {
    work,
    selection,
    replies,
    deletion,
    forwarding,
    menu: menu?.message,
    openMedia: menu?.preview,
    /** What has the media of the messages. */
    media: chat ?? options.stored,
    isReadOnly,
    covered: [menu, deletion.messages, forwarding.current, forwarding.cleanCopy.request].some(Boolean),

    answerMessage: useSteadyHandler((message: Message) => {
      if (!chat || isReadOnly) return;
      replies.selectReply(message, chat.authorOf(message));
      closeMenu();
      options.focusComposer();
    }),
    /** Opens the menu of a message; while messages are being selected it selects this one, or no longer. */
    open: useSteadyHandler((message: Message, preview?: () => void) => {
      if (work.isBusy) return;
      work.fail('');
      if (selection.isOpen) selection.toggle(message);
      else setMenu({ message, preview });
    }),
    closeMenu,
    close: useSteadyHandler(() => {
      if (!work.isBusy) work.clear();
    }),
    react: useSteadyHandler(async (emoji: ReactionValue) => {
      if (!menu || work.isBusy || isReadOnly) return;
      work.clear();
      try {
        await work.connected().react(menu.message, emoji);
      } catch (reason) {
        const failure = failureText(reason, 'Не получилось. Повторите попытку.');
        // It stands at the message already, and leaves by itself.
        if (!isConnectionNotice(failure, t)) work.say(t(failure));
      }
    }),
    /** Begins a selection with the message whose menu is open. */
    select() {
      if (menu) selection.toggle(menu.message);
      closeMenu();
    },
    copy: (copied: readonly Message[]) =>
      work.run(async () => {
        await copyMessageText(copied.map(writtenText).filter(Boolean).join('\n\n'));
        closeMenu();
        work.say(t('Текст скопирован'));
      }, 'Не удалось скопировать текст.'),
    /** Takes a text back that isn't stored yet. Nobody else can have it, so there is nothing to ask. */
    takeBack: (message: Message) =>
      work.run(async () => {
        await work.connected().deleteMessages([message]);
        closeMenu();
      }, 'Не удалось удалить сообщения.'),
  };
}
