import { useEffect } from 'react';
import { keepBadge } from '@/android/push/badge/badge-keeper';
import { useHub, useMessengerSource } from '@/screens/shell/messenger-context';

/** The number on the app's icon. */
export function AppBadgeRuntime({ enabled }: { enabled: boolean }): null {
  const { watch } = useMessengerSource();
  const hub = useHub(hub => hub);
  useEffect(() => {
    if (!enabled || !hub) return;
    const badge = keepBadge(hub);
    const unwatch = watch(badge.update);
    return () => {
      unwatch();
      badge.close();
    };
  }, [enabled, hub, watch]);
  return null;
}
