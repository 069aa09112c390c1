import { BackgroundTaskResult, registerTaskAsync, unregisterTaskAsync } from 'expo-background-task';
import { defineTask, isTaskDefined } from 'expo-task-manager';
import { endedInTime } from './task-deadline';

const TASK = 'rivu.periodic-work.v1';
const PERIOD_MINUTES = 15;

/** Work that the phone does now and then by itself: at most every quarter of an hour, and only with a connection. */
export type PeriodicWork = {
  /** Call it in every start of the process: the phone may start it for this work alone, and stays awake `longestMs` at most. */
  define(longestMs: number, run: () => Promise<void>): void;
  /** Holds until `stop`, also when the app or the phone is started anew. Without a definition nothing happens. */
  start(): Promise<void>;
  stop(): Promise<void>;
};

export const periodicWork: PeriodicWork = {
  define(longestMs, run) {
    defineTask(TASK, async () => {
      await endedInTime(run, undefined, longestMs).catch(() => {});
      return BackgroundTaskResult.Success;
    });
  },
  async start() {
    if (isTaskDefined(TASK)) await registerTaskAsync(TASK, { minimumInterval: PERIOD_MINUTES });
  },
  stop: () => unregisterTaskAsync(TASK),
};
