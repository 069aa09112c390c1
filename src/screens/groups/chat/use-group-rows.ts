import { useMemo, useState } from 'react';
import { sharedTime } from '@/basics/shared-time';
import type { GroupMessage } from '@/model/messages/message-records';
import { useSendingOf } from '@/screens/chat/timeline/use-sending-of';
import { createGroupRows, type GroupRow, shownNotices } from './group-rows';
import type { OpenGroup } from './use-open-group';

type GroupRowsOptions = {
  open: OpenGroup;
  messages: readonly GroupMessage[];
  /** Where the search is. */
  found: string | undefined;
  selected: ReadonlySet<string>;
  isSelecting: boolean;
};

export function useGroupRows({ open, messages, found, selected, isSelecting }: GroupRowsOptions): GroupRow[] {
  const { chat, group, hasOlder } = open;
  const [build] = useState(createGroupRows);
  const notices = group?.state === 'active' ? group.membershipNotices : undefined;
  const oldest = hasOlder ? (messages[0]?.time ?? 0) : 0;
  const events = useMemo(() => shownNotices(notices ?? [], { now: sharedTime(), oldest }), [notices, oldest]);
  const sendingOf = useSendingOf(chat, messages);
  return useMemo(
    () =>
      build({
        messages,
        events,
        selected,
        isSelecting,
        found,
        sendingOf,
      }),
    [build, messages, events, selected, isSelecting, found, sendingOf],
  );
}
