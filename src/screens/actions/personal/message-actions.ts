import { useMemo, useState } from 'react';
import type { Dialog } from '@/chat/personal/messenger/dialog';
import { t } from '@/core/i18n/language';
import type { Contact } from '@/model/contacts/contact-record';
import { localChatMedia } from '@/model/messages/local/chat-loaders';
import { type ChatMessage, historyKey } from '@/model/messages/message-records';
import type { ReactionValue } from '@/model/messages/reactions';
import { copyMessageText } from '@/screens/actions/files/copy-files';
import { useCleanCopyForward } from '@/screens/actions/forward/clean-copy-forward';
import { canForwardMessages, SURPRISE_FORWARD_NOTICE } from '@/screens/actions/forward/forward-rules';
import {
  continueForwardRun,
  type ForwardRun,
  type ForwardSource,
  startForwardRun,
} from '@/screens/actions/forward/forward-run';
import { NO_GALLERY_ACCESS } from '@/screens/actions/share/message-share';
import { canRelayFiles, FILE_RELAY_LIMIT_NOTICE } from '@/screens/actions/share/relay-limit';
import { useReplyDraft } from '@/screens/actions/shared/reply-draft';
import { useMessageSystemShare } from '@/screens/actions/shared/system-share';
import { usePassingText } from '@/screens/chat/notices/use-passing-text';
import { useMessengerSource } from '@/screens/shell/messenger-context';
import { useSteadyHandler } from '@/ui/kit/pages/steady-handler';

const NOTICE_MS = 3500;
const nothingSelected: ReadonlySet<string> = new Set();

export type MessageActions = ReturnType<typeof useMessageActions>;

/** What the user does with the messages of one personal chat, one thing at a time. */
export function useMessageActions(dialog: Dialog | undefined, contact: Contact, focusComposer: () => void) {
  /** The message whose menu is open, and what shows its medium full screen. */
  const [menu, setMenu] = useState<{ message: ChatMessage; preview: (() => void) | undefined }>();
  /** By `historyKey`; undefined while no messages are being selected. */
  const [selection, setSelection] = useState<ReadonlySet<string>>();
  const [deleting, setDeleting] = useState<readonly ChatMessage[]>();
  /** What is being forwarded, with the run once it has begun. `source`: what has its media in place of this chat. */
  const [forwarding, setForwarding] = useState<{
    messages: readonly ChatMessage[];
    source?: ForwardSource;
    run?: ForwardRun;
  }>();
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState('');
  const [notice, setNotice] = usePassingText(NOTICE_MS);
  const replyDraft = useReplyDraft(dialog?.conversation);
  const media = useMemo(
    () => dialog?.conversation ?? localChatMedia(contact.publicKey),
    [dialog?.conversation, contact.publicKey],
  );
  const systemShare = useMessageSystemShare(media, menu?.message);
  const messenger = useMessengerSource();
  const selected = selection ? (dialog?.messages ?? []).filter(message => selection.has(historyKey(message))) : [];

  const authorOf = ({ from }: ChatMessage) =>
    from === 'peer' ? contact.publicKey : dialog?.conversation.identity.publicKey;
  const cleanCopy = useCleanCopyForward({
    source: dialog?.initialized ? dialog.conversation : undefined,
    isCurrent(message) {
      const current = dialog?.messages.find(each => historyKey(each) === historyKey(message));
      return !!current && !current.deleted && current.attachment?.digest === message.attachment?.digest;
    },
    onReady: (message, source) => setForwarding({ messages: [message], source }),
    onError: () => setNotice(t('Не удалось подготовить чистую копию.')),
  });
  const closeAll = () => {
    cleanCopy.reset();
    setMenu(undefined);
    setDeleting(undefined);
    setForwarding(undefined);
    setError('');
  };
  const canForward = (messages: readonly ChatMessage[]) =>
    canForwardMessages(
      messages,
      (dialog?.messages ?? []).map(message => ({ message, author: authorOf(message) ?? '' })),
    );
  /** Runs `work` with everything else disabled, and says why it failed. */
  const run = async (work: () => Promise<void>, failure: string) => {
    if (busy) return;
    setBusy(true);
    setError('');
    try {
      await work();
    } catch (reason) {
      setError(t((reason instanceof Error && reason.message) || failure));
    } finally {
      setBusy(false);
    }
  };

  const answerMessage = useSteadyHandler((message: ChatMessage) => {
    const author = authorOf(message);
    if (!author) return;
    replyDraft.selectReply(message, author);
    setMenu(undefined);
    focusComposer();
  });

  return {
    ...replyDraft,
    menu: menu?.message,
    openMedia: menu?.preview,
    deleting,
    forwarding,
    busy,
    error,
    notice,
    selecting: selection !== undefined,
    selected,
    selectedKeys: selection ?? nothingSelected,
    cleanCopy,
    covered:
      menu !== undefined || deleting !== undefined || forwarding !== undefined || cleanCopy.request !== undefined,
    ownReaction:
      menu && dialog?.messages.find(each => historyKey(each) === historyKey(menu.message))?.reactions?.me?.emoji,
    canDeleteForAll: !!deleting?.length && deleting.every(isWithdrawable),
    systemShare,
    canForward,
    answerMessage,

    /** Opens the menu of a message; while messages are being selected it selects this one, or no longer. */
    open: useSteadyHandler((message: ChatMessage, preview?: () => void) => {
      if (busy) return;
      setError('');
      if (!selection) return setMenu({ message, preview });
      const next = new Set(selection);
      if (!next.delete(historyKey(message))) next.add(historyKey(message));
      setSelection(next);
    }),
    close: useSteadyHandler(() => {
      if (!busy) closeAll();
    }),
    react: useSteadyHandler((emoji: ReactionValue) => {
      if (!menu || !dialog) return;
      closeAll();
      dialog.conversation
        .react(menu.message, emoji)
        .catch(reason => setNotice(t(reason.message || 'Не получилось. Повторите попытку.')));
    }),
    choose: useSteadyHandler(() => {
      if (!menu) return;
      setSelection(new Set([historyKey(menu.message)]));
      setMenu(undefined);
    }),
    cancelSelection: useSteadyHandler(() => setSelection(undefined)),
    copy: useSteadyHandler((messages: readonly ChatMessage[]) =>
      run(async () => {
        await copyMessageText(messages.map(message => message.text).join('\n\n'));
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
    beginForward: useSteadyHandler((messages: readonly ChatMessage[]) => {
      if (!messages.length) return;
      if (!canForward(messages)) return setError(t(SURPRISE_FORWARD_NOTICE));
      if (!canRelayFiles(messages)) return setError(t(FILE_RELAY_LIMIT_NOTICE));
      closeAll();
      setForwarding({ messages });
    }),
    /** Forwards a copy of the message's photo on which something is covered. */
    beginCleanCopy: useSteadyHandler((message: ChatMessage) => {
      if (busy) return;
      closeAll();
      cleanCopy.open(message);
    }),
    /** After a failure it goes on where it stopped. */
    sendForward: useSteadyHandler((recipient: Contact) =>
      run(async () => {
        const target = messenger.current().hub?.dialogs.get(recipient.publicKey);
        if (!forwarding || !dialog || !target?.initialized) {
          throw new Error('Переписка ещё подключается. Попробуйте снова.');
        }
        const {
          messages,
          source = dialog.conversation,
          run = startForwardRun(target.conversation, messages),
        } = forwarding;
        try {
          await continueForwardRun(run, source, next => setForwarding({ messages, source, run: next }));
        } catch (reason) {
          const detail = t((reason instanceof Error && reason.message) || 'Проверьте соединение.');
          throw new Error(
            t('Пересылка не завершена. Повторите отправку: уже сохранённые сообщения не продублируются. ') + detail,
          );
        }
        setForwarding(undefined);
        setSelection(undefined);
        setNotice(t('Переслано: ') + recipient.name);
      }, 'Проверьте соединение.'),
    ),
    beginDelete: useSteadyHandler((messages: readonly ChatMessage[]) => {
      if (!messages.length) return;
      closeAll();
      setDeleting(messages);
    }),
    remove: useSteadyHandler((scope: 'me' | 'all') =>
      run(async () => {
        if (!dialog || !deleting) return;
        await dialog.conversation.deleteMessages(deleting, scope);
        const isQuoted = deleting.some(({ id, from }) => {
          const { reply } = replyDraft;
          return reply?.id === id && (reply.author === contact.publicKey) === (from === 'peer');
        });
        if (isQuoted) replyDraft.setReply(undefined);
        setDeleting(undefined);
        setSelection(undefined);
        setNotice(t(scope === 'all' ? 'Запрос на удаление у всех сохранён' : 'Удалено у меня'));
      }, 'Не удалось удалить сообщения.'),
    ),
  };
}

const isWithdrawable = ({ from, statusStory, profileCover }: ChatMessage) =>
  from === 'me' && !statusStory && !profileCover;
