import { hasStartedLocationUpdatesAsync, stopLocationUpdatesAsync } from 'expo-location';
import { defineTask } from 'expo-task-manager';

/**
 * Positions that the phone delivers to a task whether the app is open or not. This app starts none, but the phone goes
 * on with those that an earlier version has started, until somebody stops them.
 */
export type LocationUpdates = {
  /** Call it in every start of the process: the phone may start it only to deliver. */
  define(task: string, delivered: () => Promise<void>): void;
  stop(task: string): Promise<void>;
};

export const locationUpdates: LocationUpdates = {
  define: (task, delivered) => defineTask(task, delivered),
  async stop(task) {
    if (await hasStartedLocationUpdatesAsync(task)) await stopLocationUpdatesAsync(task);
  },
};
