import { useEffect, useRef } from 'react';
import type { GroupConversation } from '@/chat/groups/conversation/group-conversation';
import { failureText } from '@/core/i18n/failure-text';
import { t } from '@/core/i18n/language';
import { findGroupMessage } from '@/model/messages/groups/group-merge';
import { type GroupMessage, groupMessageRef, type MessageRef } from '@/model/messages/message-records';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { loadOlder } from './find-message';
import { beginUnreadPass, endOfUnreadPass, type UnreadPass } from './unread-pass';
import type { OpenGroup } from './use-open-group';

/** Less than that away from the newest end counts as there. */
const AT_END = 80;

type ReadingOptions = {
  group: OpenGroup;
  /** Its messages without those that stand in a tool alone. */
  shown: readonly GroupMessage[];
  /** The app is in front, and nothing but a window of the group covers the chat. */
  isVisible: boolean;
  /** What is on screen counts as read. */
  canRead: boolean;
  /** The messages that the user really sees, by `groupMessageKey`. */
  seen: ReadonlySet<string>;
  onFailure: (text: string) => void;
};

/** Messages count as read once the user has had them before their eyes, or has gone back past them. */
export function useGroupReading({ group, shown, isVisible, canRead, seen, onFailure }: ReadingOptions) {
  const { chat, messages, hasOlder, isLoadingOlder, historyError, isHistoryKnown } = group;
  useEffect(() => {
    if (!chat || !isVisible) return;
    chat.setVisible(true);
    return () => chat.setVisible(false);
  }, [chat, isVisible]);
  useEffect(() => {
    // A failure shows when something is sent.
    if (chat && canRead) chat.prepareProtection().catch(() => {});
  }, [chat, canRead]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a message that is seen may be read later than its first part
  useEffect(() => {
    if (!chat || !canRead || !seen.size) return;
    const unread = [...seen].filter(key => isUnread(chat, groupMessageRef(key)));
    // The next change of the chat tries again.
    if (unread.length)
      chat.reads
        .markRead(
          unread.map(key => groupMessageRef(key).id),
          new Set(unread),
        )
        .catch(() => {});
  }, [chat, canRead, seen, messages]);

  const pass = useRef<UnreadPass>(undefined);
  const distance = useRef(0);
  const stop = useSteadyHandler(() => {
    pass.current = undefined;
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: what covers the chat ends the way back
  useEffect(() => stop, [stop, chat, canRead]);
  useEffect(() => {
    if (!chat || !canRead || !pass.current) return;
    const beginning = !hasOlder && isHistoryKnown ? shown[0] : undefined;
    const keys = endOfUnreadPass(pass.current, { messages, seen, beginning });
    if (!keys) return;
    stop();
    chat.reads.markSeen(keys).catch(failure => onFailure(t(failureText(failure))));
  }, [chat, canRead, messages, shown, seen, hasOlder, isHistoryKnown, stop, onFailure]);

  return {
    /** The user goes to the newest end, or to a message. */
    stop,
    onScroll: useSteadyHandler((next: number) => {
      distance.current = next;
    }),
    onUserScroll: useSteadyHandler((isScrolling: boolean) => {
      if (!isScrolling || !chat?.unread || !canRead || distance.current >= AT_END) return;
      pass.current ??= beginUnreadPass(messages);
    }),
    /** On the way back older messages come by themselves. */
    onOldestNear: useSteadyHandler(() => {
      if (!chat || !pass.current || !canRead || !hasOlder || isLoadingOlder || historyError) return;
      // The button above the oldest message tells of a failure.
      loadOlder(chat).catch(() => {});
    }),
  };
}

function isUnread({ messages }: GroupConversation, ref: MessageRef): boolean {
  const message = findGroupMessage(messages, ref);
  return message?.from === 'peer' && !message.deleted && !message.readAt;
}
