import { useEffect, useMemo } from 'react';
import type { OpenChat } from '@/chat/open-chat';
import type { ChallengeIndex, ChallengeItem } from '@/model/activities/challenge/threads';
import type { ToolEntry } from '@/model/activities/packet-text';
import { useChatPart } from '@/screens/shell/use-chat-part';
import { useAppVisible } from '@/ui/kit/windows/chat-cover';
import { challengesOf } from '../sending/put-steps';

const READ_AFTER_MS = 250;

/** All challenges of a group; none without one. */
export function useChatChallenges(chat: OpenChat | undefined): ChallengeIndex {
  const { messages, summary } = useChatPart(() => ({ messages: chat?.messages, summary: chat?.summary }));
  // biome-ignore lint/correctness/useExhaustiveDependencies: the chat has other messages
  return useMemo(
    () => (chat ? challengesOf(chat) : { threads: new Map(), targets: new Map() }),
    [chat, messages, summary],
  );
}

/** The user has these steps before their eyes. */
export function useReadSteps(chat: OpenChat, steps: readonly ChallengeItem[] = []): void {
  const isVisible = useAppVisible();
  const unread = steps.filter(({ entry }) => isUnread(entry)).map(({ entry }) => entry.message.id);
  const ids = unread.join();
  useEffect(() => {
    if (!ids || !isVisible) return;
    // What fails is read the next time.
    const timer = setTimeout(() => chat.markRead(ids.split(',')).catch(() => {}), READ_AFTER_MS);
    return () => clearTimeout(timer);
  }, [chat, ids, isVisible]);
}

function isUnread({ message }: ToolEntry): boolean {
  return message.from === 'peer' && !message.deleted && message.readAt === undefined;
}
