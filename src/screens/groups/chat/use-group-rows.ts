import { useMemo, useState } from 'react';
import { createGroupRows, type GroupRow, shownNotices } from './group-rows';
import type { OpenGroup } from './use-open-group';

type GroupRowsOptions = {
  open: OpenGroup;
  /** Where the search is. */
  found: string | undefined;
  selected: ReadonlySet<string>;
  isSelecting: boolean;
};

export function useGroupRows({ open, found, selected, isSelecting }: GroupRowsOptions): GroupRow[] {
  const { chat, group, messages, hasOlder } = open;
  const [build] = useState(createGroupRows);
  const notices = group?.state === 'active' ? group.membershipNotices : undefined;
  const oldest = hasOlder ? (messages[0]?.time ?? 0) : 0;
  const events = useMemo(() => shownNotices(notices ?? [], { now: Date.now(), oldest }), [notices, oldest]);
  // What the chat says of messages on their way can change without a change of the messages.
  const sending = messages
    .filter(({ from, status }) => from === 'me' && status === 'pending')
    .map(({ id }) => `${id} ${chat?.outgoingSending(id)} ${chat?.outgoingError(id)}`)
    .join();
  // biome-ignore lint/correctness/useExhaustiveDependencies: see above
  return useMemo(
    () =>
      build({
        messages,
        events,
        selected,
        isSelecting,
        found,
        sendingOf: id => ({ isSending: !!chat?.outgoingSending(id), error: chat?.outgoingError(id) }),
      }),
    [build, messages, events, selected, isSelecting, found, chat, sending],
  );
}
