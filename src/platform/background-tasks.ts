import { AppRegistry } from 'react-native';
import { resultWithin } from '@/basics/settles-within';

/** Work that the phone's service starts by its name, also in a process that shows nothing. */
export type BackgroundTasks = {
  /**
   * Call it before the interface is registered: the service may start the task at once. `input` is what the service
   * says, unchecked. The phone stays awake until the task ends, so it counts as ended after `longestMs`; what it does
   * then goes on only as long as the phone lets it.
   */
  register(name: string, longestMs: number, run: (input: unknown) => Promise<void>): void;
};

export const backgroundTasks: BackgroundTasks = {
  register(name, longestMs, run) {
    // The service never hears of the end of a task that fails, and would keep the phone awake.
    AppRegistry.registerHeadlessTask(name, () => input => resultWithin(run(input), longestMs).catch(() => {}));
  },
};
