import { useEffect } from 'react';
import { startNativeToastTimer } from '@/android/reception/toast-timer';
import { useHub } from '@/screens/shell/messenger-context';

/** Ends the announcement of a new message once it has been in sight long enough. */
export function MessageToastTimer(): null {
  const { hub, revision } = useHub(hub => ({ hub, revision: hub?.toast.messagePeer && hub.toast.revision }));
  useEffect(() => (hub && revision !== undefined ? startNativeToastTimer(hub) : undefined), [hub, revision]);
  return null;
}
