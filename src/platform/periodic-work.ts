import { BackgroundTaskResult, registerTaskAsync, unregisterTaskAsync } from 'expo-background-task';
import { defineTask, isTaskDefined } from 'expo-task-manager';
import { AppRegistry } from 'react-native';
import { resultWithin } from '@/basics/settles-within';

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
      await resultWithin(run(), longestMs).catch(() => {});
      return BackgroundTaskResult.Success;
    });
    // Out of sight a phone's timers stand still unless a task of this kind runs. The library starts one beside its work,
    // but lets it end at once; the phone ends this one together with the work. It has to come after the library's own,
    // which that registers when it is first used.
    AppRegistry.registerHeadlessTask('expo-task-manager', () => () => new Promise(() => {}));
  },
  async start() {
    if (isTaskDefined(TASK)) await registerTaskAsync(TASK, { minimumInterval: PERIOD_MINUTES });
  },
  stop: () => unregisterTaskAsync(TASK),
};
