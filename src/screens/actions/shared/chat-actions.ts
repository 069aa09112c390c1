import { useState } from 'react';
import type { OpenChat } from '@/chat/open-chat';
import { failureText } from '@/core/i18n/failure-text';
import { t } from '@/core/i18n/language';
import { isConnectionNotice } from '@/core/i18n/readable-errors';
import type { MediaSource } from '@/core/storage/cache/media-resource-loading';
import { writtenText } from '@/model/activities/packet-text';
import { type AnyMessage, keyInChat, type MessageRef } from '@/model/messages/message-records';
import type { ReactionValue } from '@/model/messages/reactions';
import { copyMessageText } from '@/screens/actions/files/copy-files';
import { useCleanCopyForward } from '@/screens/actions/forward/clean-copy-forward';
import type { ForwardTarget } from '@/screens/actions/forward/forward-targets';
import { NO_GALLERY_ACCESS } from '@/screens/actions/share/message-share';
import { streamedVideoState } from '@/screens/message/media/streamed-video';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { useTask } from '@/ui/kit/hooks/use-task';
import { usePassingText } from '@/ui/kit/notices/use-passing-text';
import { useBackRequest } from '@/ui/kit/windows/back-request';
import { useForwarding } from './forwarding';
import { useReplyDraft } from './reply-draft';
import { useMessageSystemShare } from './system-share';

const NOTICE_MS = 3500;
const nothingSelected: ReadonlySet<string> = new Set();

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
  /** By the keys of the messages; undefined while none are being selected. */
  const [selection, setSelection] = useState<ReadonlySet<string>>();
  const [doomed, setDeleting] = useState<readonly Message[]>();
  const { isBusy: busy, run: runTask } = useTask();
  const [error, setError] = useState('');
  const [notice, setNotice] = usePassingText(NOTICE_MS);
  /** The history doesn't hold it yet: nothing can refer to it, but it can be copied and taken back. */
  const isStaged = ({ id }: Pick<MessageRef, 'id'>) => !!chat?.stagedText(id);
  /** Deleted since it was chosen, by whomever, or cleared away: nothing shows, quotes, copies or forwards it any more. */
  const isGone = (ref: MessageRef) => {
    const current = chat?.messageOf(ref);
    return isReady && !isStaged(ref) && (!current || !!current.deleted);
  };
  const isThere = (message: AnyMessage) => !chat || !isGone({ author: chat.authorOf(message), id: message.id });
  const replyDraft = useReplyDraft(chat, isGone);
  const currentOf = (message: Message) => {
    const key = keyInChat(message);
    return messages.find(each => keyInChat(each) === key);
  };
  const menu = opened && isThere(opened.message) ? opened : undefined;
  // Nobody is asked about messages that have gone meanwhile.
  const deleting = doomed?.some(isThere) ? doomed : undefined;
  const forward = useForwarding({ chat, messages, isThere, say: setNotice });
  const { forwarding, canForward, forwardRefusal } = forward;
  const pressed = menu?.message;
  // A file may come while its menu is open.
  const isUnfinished = pressed && (pressed.mediaDownload || streamedVideoState(pressed));
  const inMenu = isUnfinished ? currentOf(pressed) : pressed;
  const systemShare = useMessageSystemShare(chat ?? options.stored, inMenu);
  const selected = selection ? messages.filter(message => selection.has(keyInChat(message))) : [];

  const cleanCopy = useCleanCopyForward({
    source: isReady ? chat : undefined,
    isCurrent(message) {
      const current = currentOf(message as Message);
      return !!current && !current.deleted && current.attachment?.digest === message.attachment?.digest;
    },
    onReady: (message, source) => forward.choose({ messages: [message], source }),
    onError(message) {
      const isComing = currentOf(message as Message)?.mediaDownload === 'pending';
      setNotice(t(isComing ? 'Файл ещё загружается.' : 'Не удалось подготовить чистую копию.'));
    },
  });
  useBackRequest(selection !== undefined, () => setSelection(undefined));
  const closeAll = () => {
    cleanCopy.reset();
    setMenu(undefined);
    setDeleting(undefined);
    forward.choose(undefined);
    setError('');
  };
  const there = () => {
    if (!chat) throw new Error('Диалог не готов.');
    return chat;
  };
  /** Runs `work` with everything else disabled, and says why it failed. */
  const run = (work: () => Promise<void>, failure: string) => runTask(work, text => setError(t(text)), failure);

  return {
    ...replyDraft,
    menu: menu?.message,
    openMedia: menu?.preview,
    deleting,
    forwarding,
    busy,
    error,
    notice,
    isReadOnly,
    selecting: selection !== undefined,
    selected,
    selectedKeys: selection ?? nothingSelected,
    cleanCopy,
    covered:
      menu !== undefined || deleting !== undefined || forwarding !== undefined || cleanCopy.request !== undefined,
    systemShare,
    canForward,
    forwardRefusal,
    isStaged,
    /** A message as it is now; nothing once it has left the history. */
    currentOf,

    answerMessage: useSteadyHandler((message: Message) => {
      if (!chat || isReadOnly) return;
      replyDraft.selectReply(message, chat.authorOf(message));
      setMenu(undefined);
      options.focusComposer();
    }),
    /** Opens the menu of a message; while messages are being selected it selects this one, or no longer. */
    open: useSteadyHandler((message: Message, preview?: () => void) => {
      if (busy) return;
      setError('');
      if (!selection) return setMenu({ message, preview });
      const next = new Set(selection);
      if (!next.delete(keyInChat(message))) next.add(keyInChat(message));
      setSelection(next);
    }),
    close: useSteadyHandler(() => {
      if (!busy) closeAll();
    }),
    react: useSteadyHandler(async (emoji: ReactionValue) => {
      if (!menu || busy || isReadOnly) return;
      closeAll();
      try {
        await there().react(menu.message, emoji);
      } catch (reason) {
        const failure = failureText(reason, 'Не получилось. Повторите попытку.');
        // It stands at the message already, and leaves by itself.
        if (!isConnectionNotice(failure, t)) setNotice(t(failure));
      }
    }),
    choose: useSteadyHandler(() => {
      if (!menu) return;
      setSelection(new Set([keyInChat(menu.message)]));
      setMenu(undefined);
    }),
    cancelSelection: useSteadyHandler(() => setSelection(undefined)),
    copy: useSteadyHandler((copied: readonly Message[]) =>
      run(async () => {
        await copyMessageText(copied.map(writtenText).filter(Boolean).join('\n\n'));
        setMenu(undefined);
        setNotice(t('Текст скопирован'));
      }, 'Не удалось скопировать текст.'),
    ),
    share: useSteadyHandler(() =>
      run(async () => {
        await systemShare.value?.share().catch(() => {
          throw new Error('Не удалось открыть меню отправки. Повторите попытку.');
        });
        setMenu(undefined);
      }, ''),
    ),
    save: useSteadyHandler(() =>
      run(async () => {
        const isSaved = await systemShare.value?.save?.().catch((reason: Error) => {
          const { message } = reason;
          throw new Error(message === NO_GALLERY_ACCESS ? message : 'Не удалось сохранить файл. Повторите попытку.');
        });
        setMenu(undefined);
        if (isSaved) setNotice(t('Сохранено'));
      }, ''),
    ),
    beginForward: useSteadyHandler((forwarded: readonly AnyMessage[]) => {
      if (!forwarded.length) return;
      const refusal = forwardRefusal(forwarded);
      if (refusal) return setError(t(refusal));
      closeAll();
      forward.choose({ messages: forwarded });
    }),
    /** Forwards a copy of the message's photo on which something is covered. */
    beginCleanCopy: useSteadyHandler((message: Message) => {
      if (busy) return;
      closeAll();
      cleanCopy.open(message);
    }),
    sendForward: useSteadyHandler((recipient: ForwardTarget) =>
      run(async () => {
        await forward.send(recipient);
        setSelection(undefined);
      }, 'Проверьте соединение.'),
    ),
    endForward: useSteadyHandler((recipient: ForwardTarget) => {
      forward.choose(undefined);
      setNotice(t('Переслано: ') + recipient.name);
    }),
    /** Takes a text back that isn't stored yet. Nobody else can have it, so there is nothing to ask. */
    takeBack: useSteadyHandler((message: Message) =>
      run(async () => {
        await there().deleteMessages([message]);
        setMenu(undefined);
      }, 'Не удалось удалить сообщения.'),
    ),
    beginDelete: useSteadyHandler((deleted: readonly Message[]) => {
      if (!deleted.length) return;
      closeAll();
      setDeleting(deleted);
    }),
    remove: useSteadyHandler((scope: 'me' | 'all') =>
      run(async () => {
        if (!deleting) return;
        try {
          await there().deleteMessages(deleting, scope);
        } catch (failure) {
          options.onDeletionFailure?.();
          throw failure;
        }
        setDeleting(undefined);
        setSelection(undefined);
        setNotice(t(scope === 'all' ? options.deletedForAll : 'Удалено у меня'));
      }, 'Не удалось удалить сообщения.'),
    ),
  };
}
