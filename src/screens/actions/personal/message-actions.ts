import { useEffect, useState } from 'react';
import type { Dialog } from '@/chat/personal/messenger/dialog';
import { t } from '@/core/i18n/language';
import type { Contact } from '@/model/contacts/contact-record';
import { type ChatMessage, historyKey } from '@/model/messages/message-records';
import type { ReactionValue } from '@/model/messages/reactions';
import { clipboard } from '@/platform/clipboard';
import { useSteadyHandler } from '@/ui/kit/pages/steady-handler';
import { useReplyDraft } from '../shared/reply-draft';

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
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState('');
  const [notice, setNotice] = useState('');
  const replyDraft = useReplyDraft();
  const selected = selection ? (dialog?.messages ?? []).filter(message => selection.has(historyKey(message))) : [];

  useEffect(() => {
    if (!notice) return;
    const timer = setTimeout(() => setNotice(''), NOTICE_MS);
    return () => clearTimeout(timer);
  }, [notice]);

  const authorOf = ({ from }: ChatMessage) =>
    from === 'peer' ? contact.publicKey : dialog?.conversation.identity.publicKey;
  const closeAll = () => {
    setMenu(undefined);
    setDeleting(undefined);
    setError('');
  };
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
    busy,
    error,
    notice,
    selecting: selection !== undefined,
    selected,
    selectedKeys: selection ?? nothingSelected,
    covered: menu !== undefined || deleting !== undefined,
    ownReaction:
      menu && dialog?.messages.find(each => historyKey(each) === historyKey(menu.message))?.reactions?.me?.emoji,
    canDeleteForAll: !!deleting?.length && deleting.every(isWithdrawable),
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
        if (!(await clipboard.setText(messages.map(message => message.text).join('\n\n')))) {
          throw new Error('Не удалось скопировать текст. Попробуйте ещё раз.');
        }
        setMenu(undefined);
        setNotice(t('Текст скопирован'));
      }, 'Не удалось скопировать текст.'),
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
