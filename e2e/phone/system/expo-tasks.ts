import fs from 'node:fs';
import { join } from 'node:path';
import { NativeFailure, nativeModule } from './expo-core';
import type { ReactInstance } from './react-instance';

type Tasks = Record<string, { type: string; options: object }>;

/** Work that the phone starts by itself. What is registered outlives the app. */
export function taskModules(folder: string, instance: ReactInstance) {
  const path = join(folder, 'tasks.json');
  const read = (): Tasks => (fs.existsSync(path) ? JSON.parse(fs.readFileSync(path, 'utf8')) : {});
  const write = (tasks: Tasks) => fs.writeFileSync(path, JSON.stringify(tasks));
  const waiting = new Map<string, (result: unknown) => void>();
  let lastEvent = 0;

  const unregister = (name: string) => {
    const { [name]: known, ...others } = read();
    if (!known) {
      throw new NativeFailure('ERR_TASK_NOT_FOUND', `Task '${name}' not found for app ID 'app.rivu.android'.`);
    }
    write(others);
  };
  const manager = nativeModule('ExpoTaskManager', {
    EVENT_NAME: 'TaskManager.executeTask',
    later: {
      isAvailableAsync: () => true,
      notifyTaskFinishedAsync: (_name: string, { eventId, result }: { eventId: string; result: unknown }) => {
        waiting.get(eventId)?.(result);
        waiting.delete(eventId);
      },
      isTaskRegisteredAsync: (name: string) => name in read(),
      getTaskOptionsAsync: (name: string) => read()[name]?.options ?? null,
      getRegisteredTasksAsync: () => Object.entries(read()).map(([taskName, task]) => ({ taskName, ...task })),
      unregisterTaskAsync: unregister,
      unregisterAllTasksAsync: () => write({}),
    },
  });
  return {
    ExpoTaskManager: manager,
    ExpoBackgroundTask: nativeModule('ExpoBackgroundTask', {
      later: {
        getStatusAsync: () => 2,
        registerTaskAsync: (name: string, options: object) =>
          write({ ...read(), [name]: { type: 'backgroundTask', options } }),
        unregisterTaskAsync: unregister,
      },
    }),
    /** The phone finds time for a task. Resolves with what that says at its end. */
    async run(taskName: string): Promise<unknown> {
      if (!(taskName in read())) throw new Error(`The app has registered no task "${taskName}".`);
      const eventId = String(++lastEvent);
      // Beside the task stands one that keeps the timers going.
      const work = instance.startWork('expo-task-manager', {});
      const result = await new Promise(resolve => {
        waiting.set(eventId, resolve);
        const executionInfo = { eventId, taskName };
        instance.turn(() => manager.emit('TaskManager.executeTask', { data: {}, error: null, executionInfo }));
      });
      instance.endWork(work);
      return result;
    },
  };
}
