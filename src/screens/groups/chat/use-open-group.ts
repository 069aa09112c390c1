import { useMemo } from 'react';
import { canReadGroup, canWriteGroup } from '@/chat/groups/members/access';
import { useGroups } from '@/chat/groups/runtime/use-groups';
import type { GroupMessage } from '@/model/messages/message-records';

const nothing: readonly GroupMessage[] = [];

export type OpenGroup = ReturnType<typeof useOpenGroup>;

/** What the open chat of a group shows of it. Parts are missing until the groups have started. */
export function useOpenGroup(groupId: string) {
  const state = useGroups(({ hub, error }) => {
    const chat = hub?.conversations.get(groupId);
    return {
      hub,
      chat,
      group: hub?.groups.find(({ id }) => id === groupId),
      all: chat?.presentedMessages ?? nothing,
      hasOlder: !!chat?.archive.hasOlder,
      isLoadingOlder: !!chat?.archive.isLoading,
      historyError: chat?.archive.error ?? '',
      /** What the server has of the history has begun to come in. */
      isHistoryKnown: !!chat && (hub?.protocol !== 2 || chat.archive.isKnown),
      isReadOnly: !!chat?.readOnly,
      chatError: chat?.error ?? '',
      error,
    };
  });
  const { chat, group, all, isReadOnly } = state;
  const messages = useMemo(() => all.filter(({ deleted }) => !deleted), [all]);
  return {
    ...state,
    messages,
    canRead: !!chat && !!group && canReadGroup(group),
    canWrite: !!chat && canWriteGroup(group) && !isReadOnly,
  };
}
