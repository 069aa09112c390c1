import { useEffect, useMemo } from 'react';
import { useGrownList } from '@/basics/grown-list';
import type { Dialog } from '@/chat/personal/messenger/dialog';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { lateAmong, lateMedia } from '@/model/messages/late-messages';
import { type ChatMessage, historyKey } from '@/model/messages/message-records';
import { useMissed } from '../timeline/use-missed';

export const isUnread = ({ from, readAt, deleted }: ChatMessage) => from === 'peer' && !readAt && !deleted;
const unreadOnly = (message: ChatMessage) => (isUnread(message) ? message : undefined);
const isText = ({ voice, attachment }: ChatMessage) => !voice && !attachment;

type ReadMarkingProps = {
  hub: Messenger | undefined;
  /** Once its history is loaded. */
  dialog: Dialog | undefined;
  peer: string;
  messages: readonly ChatMessage[];
  /** Those that have a row. */
  shown: readonly ChatMessage[];
  /** Nothing lies over the chat, and the app is in front. */
  isVisible: boolean;
  /** The rows that the user really sees, by `historyKey`. */
  seen: ReadonlySet<string>;
  /** Somebody with whom nothing has to be protected: the support, or a test contact. */
  isService: boolean;
};

/**
 * Messages count as read once the user has had them before their eyes: new texts with the chat, media and late texts by
 * themselves. Gives back the `historyKey` of the first late one that isn't on screen.
 */
export function useReadMarking(props: ReadMarkingProps): string | undefined {
  const { hub, dialog, peer, messages, shown, isVisible, seen, isService } = props;
  useEffect(() => hub?.alerts.dismissHomeAlerts(peer), [hub, peer]);
  const isLoaded = dialog !== undefined;
  useEffect(() => {
    if (isVisible && !isLoaded) return hub?.histories.prioritizeChatHistory(peer);
  }, [hub, peer, isVisible, isLoaded]);

  useEffect(() => {
    if (!hub || !dialog || !isVisible) return;
    hub.markRead(peer);
    if (!isService) dialog.conversation.prepareProtection().catch(() => {});
    return () => hub.markRead();
  }, [hub, dialog, peer, isVisible, isService]);

  const unread = useGrownList(messages, unreadOnly);
  const unreadShown = useGrownList(shown, unreadOnly);
  const late = useMemo(() => unreadShown.filter(isText).filter(lateAmong(shown)), [unreadShown, shown]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: what failed is tried again with the next change of the chat
  useEffect(() => {
    if (!dialog || !isVisible) return;
    const texts = unread.filter(message => isText(message) && !late.includes(message));
    const marked = texts.length
      ? dialog.conversation.markRead(texts.map(({ id }) => id))
      : dialog.conversation.reads.flushReadReceipts();
    marked.catch(() => {});
  }, [dialog, messages, unread, late, isVisible]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: what failed is tried again with the next change of the chat
  useEffect(() => {
    if (!dialog || !seen.size) return;
    const read = unread.filter(message => seen.has(historyKey(message)));
    if (read.length) dialog.conversation.markRead(read.map(({ id }) => id)).catch(() => {});
  }, [dialog, messages, unread, seen]);

  const keys = useMemo(() => {
    const media = unreadShown.some(message => !isText(message)) ? lateMedia(shown).filter(isUnread) : [];
    return [...late, ...media].map(historyKey);
  }, [late, unreadShown, shown]);
  return useMissed(dialog && isVisible ? keys : undefined, seen);
}
