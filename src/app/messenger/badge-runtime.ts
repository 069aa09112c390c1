import { useEffect } from 'react';
import { keepBadge } from '@/android/push/badge/badge-keeper';
import { retainedGroupRuntime } from '@/chat/groups/runtime/group-runtime';
import { watchGroups } from '@/chat/groups/runtime/use-groups';
import { socialRuntime } from '@/chat/letters/social-runtime';
import { useHub, useMessengerSource } from '@/screens/shell/messenger-context';

/** The number on the app's icon. */
export function AppBadgeRuntime({ enabled }: { enabled: boolean }): null {
  const { watch } = useMessengerSource();
  const hub = useHub(hub => hub);
  useEffect(() => {
    if (!enabled || !hub) return;
    const badge = keepBadge(hub, retainedGroupRuntime, socialRuntime.current);
    const ends = [watch(badge.update), watchGroups(badge.update), socialRuntime.watch(badge.update)];
    return () => {
      for (const end of ends) end();
      badge.close();
    };
  }, [enabled, hub, watch]);
  return null;
}
