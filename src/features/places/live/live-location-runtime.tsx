/*
 * Keeps a LiveLocationController in step with the hub for as long as the component is mounted, and
 * draws nothing. App state changes go through follow, which tells the controller about visibility
 * and permission before it reconciles; changes of the messenger source go straight to reconcile. A
 * timer repeats reconcile while there are targets and stops once there are none.
 */
import { useEffect } from 'react';
import { permissionState } from '@/chat/location/geolocation';
import { stopBackgroundLocation, watchLivePosition } from '@/chat/location/live-position';
import { appState } from '@/platform/app-state';
import { useHub, useMessengerSource } from '@/screens/shell/messenger-context';
import { LiveLocationController } from './live-location-controller';
import { publishLiveLocationStatus } from './live-location-status';
import { createAndroidLiveLocationIndex } from './live-targets';

const PERIOD_MS = 1000;

/** Sends newer positions to the chats in which the user shares theirs, while the app is in front. */
export function LiveLocationRuntime() {
  const hub = useHub(hub => hub);
  const source = useMessengerSource();
  useEffect(() => {
    if (!hub) {
      stopBackgroundLocation().catch(() => {});
      return;
    }
    const index = createAndroidLiveLocationIndex();
    // The controller and reconcile share this one index, so a chat that one of them has read isn't
    // read again for the other.
    const targets = () => index(hub);
    const controller = new LiveLocationController({
      permission: permissionState,
      watch: watchLivePosition,
      changed: publishLiveLocationStatus,
      targets,
    });
    let timer: ReturnType<typeof setInterval> | undefined;
    const reconcile = () => {
      controller.reconcile();
      const isSharing = targets().length > 0;
      // The timer, the app state and the source all call reconcile; without ??= each call would
      // start another interval.
      if (isSharing) timer ??= setInterval(reconcile, PERIOD_MS);
      else {
        clearInterval(timer);
        timer = undefined;
      }
    };
    const follow = () => {
      const isActive = appState.current === 'active';
      controller.setVisible(isActive);
      // The permission may have been changed in the system's settings.
      if (isActive) controller.permissionChanged();
      reconcile();
    };
    follow();
    const ends = [appState.watch(follow), source.watch(reconcile)];
    return () => {
      // The watchers end before the timer is cleared, else a late reconcile could start it again.
      for (const end of ends) end();
      clearInterval(timer);
      controller.close();
      stopBackgroundLocation().catch(() => {});
      publishLiveLocationStatus({ state: 'idle' });
    };
  }, [hub, source]);
  return null;
}
