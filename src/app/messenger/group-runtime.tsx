import { useEffect } from 'react';
import { provideGroups } from '@/chat/groups/runtime/use-groups';
import { GroupJoinNotice } from '@/screens/groups/invitations/join-notice';

/** Keeps the group chats of the open profile up to date once that has a name, and shows who asks into one. */
export function GroupRuntime({ enabled }: { enabled: boolean }) {
  useEffect(() => (enabled ? provideGroups() : undefined), [enabled]);
  return enabled ? <GroupJoinNotice /> : null;
}
