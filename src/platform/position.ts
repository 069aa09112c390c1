import {
  Accuracy,
  getCurrentPositionAsync,
  getForegroundPermissionsAsync,
  hasServicesEnabledAsync,
  type LocationObject,
  type LocationSubscription,
  requestForegroundPermissionsAsync,
  watchPositionAsync,
} from 'expo-location';
import { PositionFailure } from './position-failure';

/** Degrees, metres (0 when the device doesn't tell), and the time of the fix in whole milliseconds. */
export type Position = { latitude: number; longitude: number; accuracy: number; updatedAt: number };

/** Where the device is, as exactly as it can tell. Failures are of the class `PositionFailure`. */
export type DevicePosition = {
  /** "prompt": the system may still ask. */
  permission(): Promise<'granted' | 'prompt' | 'denied'>;
  /** Shows the system's question, unless the answer is known. Gives back whether the app may now. */
  ask(): Promise<boolean>;
  /** A fresh fix. It can take as long as the device likes. */
  read(): Promise<Position>;
  /**
   * Reports at most every `periodMs` and after `distance` metres; a browser reports every change. After a failure it may
   * or may not go on. Gives back the function that ends it: nothing is reported afterwards.
   */
  watch(
    pace: { periodMs: number; distance: number },
    onPosition: (position: Position) => void,
    onFailure: (failure: PositionFailure) => void,
  ): () => void;
};

const positionOf = ({ coords, timestamp }: LocationObject): Position => ({
  latitude: coords.latitude,
  longitude: coords.longitude,
  accuracy: coords.accuracy ?? 0,
  updatedAt: Math.round(timestamp),
});

/** The phone's own failure says only that there is no position. */
async function failure(): Promise<PositionFailure> {
  const [{ granted }, isOn] = await Promise.all([getForegroundPermissionsAsync(), hasServicesEnabledAsync()]);
  return new PositionFailure(!granted ? 'refused' : isOn ? 'unavailable' : 'switched-off');
}

export const devicePosition: DevicePosition = {
  async permission() {
    const { granted, canAskAgain } = await getForegroundPermissionsAsync();
    if (granted) return 'granted';
    return canAskAgain ? 'prompt' : 'denied';
  },
  ask: async () => (await requestForegroundPermissionsAsync()).granted,
  async read() {
    try {
      return positionOf(await getCurrentPositionAsync({ accuracy: Accuracy.High }));
    } catch {
      throw await failure();
    }
  },
  watch({ periodMs, distance }, onPosition, onFailure) {
    let hasEnded = false;
    let subscription: LocationSubscription | undefined;
    const fail = async () => {
      const reason = await failure();
      if (!hasEnded) onFailure(reason);
    };
    const start = async () => {
      const started = await watchPositionAsync(
        { accuracy: Accuracy.High, timeInterval: periodMs, distanceInterval: distance },
        location => {
          if (!hasEnded) onPosition(positionOf(location));
        },
        () => void fail(),
      );
      if (hasEnded) started.remove();
      else subscription = started;
    };
    start().catch(fail);
    return () => {
      hasEnded = true;
      subscription?.remove();
    };
  },
};
