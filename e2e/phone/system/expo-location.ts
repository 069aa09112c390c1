import { setImmediate } from 'node:timers';
import { NativeFailure, nativeModule } from './expo-core';
import type { Surroundings } from './surroundings';

const PERMISSION = 'android.permission.ACCESS_FINE_LOCATION';

/** It lies on a table until its owner moves it. */
export function locationModule(around: Surroundings) {
  let coords = { latitude: 55.7558, longitude: 37.6173, accuracy: 12 };
  const watches = new Set<number>();
  const permission = () => {
    const granted = around.permissions.get(PERMISSION) === true;
    return { granted, status: granted ? 'granted' : 'denied', expires: 'never', canAskAgain: true };
  };
  const fix = () => {
    if (!permission().granted) {
      throw new NativeFailure('ERR_LOCATION_UNAUTHORIZED', 'Not authorized to use location services');
    }
    return { coords, timestamp: Date.now() };
  };
  const tell = (watchId: number) =>
    setImmediate(() => module.emit('Expo.locationChanged', { watchId, location: fix() }));
  const module = nativeModule('ExpoLocation', {
    later: {
      hasStartedLocationUpdatesAsync: () => false,
      getForegroundPermissionsAsync: permission,
      requestForegroundPermissionsAsync: () => (permission().granted ? permission() : around.away(permission)),
      hasServicesEnabledAsync: () => true,
      getCurrentPositionAsync: fix,
      watchPositionImplAsync(watchId: number) {
        fix();
        watches.add(watchId);
        tell(watchId);
      },
      removeWatchAsync: (watchId: number) => void watches.delete(watchId),
    },
  });
  return {
    module,
    move(place: Partial<typeof coords>) {
      coords = { ...coords, ...place };
      // Out of sight the app isn't told.
      if (around.state === 'active') for (const watch of watches) tell(watch);
    },
  };
}
