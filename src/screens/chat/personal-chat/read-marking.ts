import { useEffect } from 'react';
import type { Dialog } from '@/chat/personal/messenger/dialog';
import type { Messenger } from '@/chat/personal/messenger/messenger';
import { type ChatMessage, historyKey } from '@/model/messages/message-records';

const isUnread = ({ from, readAt, deleted, statusStory, profileCover }: ChatMessage) =>
  from === 'peer' && !readAt && !deleted && !statusStory && !profileCover;
const hasMedia = ({ voice, attachment }: ChatMessage) => !!(voice || attachment);

type ReadMarkingProps = {
  hub: Messenger | undefined;
  /** Once its history is loaded. */
  dialog: Dialog | undefined;
  peer: string;
  messages: readonly ChatMessage[];
  /** Nothing lies over the chat, and the app is in front. */
  isVisible: boolean;
  /** The rows that the user really sees, by `historyKey`. */
  seen: ReadonlySet<string>;
  /** Somebody with whom nothing has to be protected: the support, or a test contact. */
  isService: boolean;
};

/** Messages count as read once the user has had them before their eyes: texts with the chat, media by themselves. */
export function useReadMarking({ hub, dialog, peer, messages, isVisible, seen, isService }: ReadMarkingProps): void {
  useEffect(() => hub?.dismissHomeAlerts(peer), [hub, peer]);
  const isLoaded = dialog !== undefined;
  useEffect(() => {
    if (isVisible && !isLoaded) return hub?.prioritizeChatHistory(peer);
  }, [hub, peer, isVisible, isLoaded]);

  useEffect(() => {
    if (!hub || !dialog || !isVisible) return;
    hub.markRead(peer);
    if (!isService) dialog.conversation.prepareProtection().catch(() => {});
    return () => hub.markRead();
  }, [hub, dialog, peer, isVisible, isService]);

  useEffect(() => {
    if (!dialog || !isVisible) return;
    const texts = messages.filter(message => isUnread(message) && !hasMedia(message));
    const marked = texts.length
      ? dialog.conversation.markRead(texts.map(({ id }) => id))
      : dialog.conversation.flushReadReceipts();
    // The next change of the chat tries again.
    marked.catch(() => {});
  }, [dialog, messages, isVisible]);

  useEffect(() => {
    if (!dialog || !seen.size) return;
    const media = messages.filter(message => seen.has(historyKey(message)) && isUnread(message) && hasMedia(message));
    if (media.length) dialog.conversation.markRead(media.map(({ id }) => id)).catch(() => {});
  }, [dialog, messages, seen]);
}
