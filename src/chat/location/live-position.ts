import { createSerialQueue } from '@/basics/serial-queue';
import type { GeoPoint } from '@/model/messages/live-location';
import { locationUpdates } from '@/platform/location-updates';
import { GeolocationError, watchPosition } from './geolocation';

export const LOCATION_TASK = 'rivu.live-location.v1';

/** One watch counts in the whole app: the newest. */
let current: object | undefined;

// Starting and stopping is done one after the other.
const steps = createSerialQueue();
const stopUpdates = () =>
  steps.run(LOCATION_TASK, async () => {
    if (!current) await locationUpdates.stop(LOCATION_TASK);
  });

/** Positions are shared only while the app is in front. */
export const backgroundLocationAllowed = async () => false;
export const requestBackgroundLocation = async () => false;

/** Must run in every start of the process, also in one without an interface. */
export function defineLocationTask(): void {
  locationUpdates.define(LOCATION_TASK, stopUpdates);
}

/** Gives back the function that ends the watch: `onPoint` isn't called afterwards. */
export function watchLivePosition(
  onPoint: (point: GeoPoint) => void | Promise<void>,
  onError: (error: GeolocationError) => void,
): () => void {
  const watch = {};
  let hasStopped = false;
  let stopWatching = () => {};
  const isCurrent = () => !hasStopped && current === watch;
  current = watch;
  const start = steps.run(LOCATION_TASK, async () => {
    if (!isCurrent()) return;
    await locationUpdates.stop(LOCATION_TASK);
    if (isCurrent()) stopWatching = watchPosition(point => void onPoint(point), onError);
  });
  start.catch(() => {
    if (isCurrent()) onError(new GeolocationError('unavailable'));
  });
  return () => {
    hasStopped = true;
    stopWatching();
    if (current === watch) current = undefined;
    stopUpdates().catch(() => {});
  };
}

export function stopBackgroundLocation(): Promise<void> {
  current = undefined;
  return stopUpdates();
}
