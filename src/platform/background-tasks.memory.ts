import { resultWithin } from '@/basics/settles-within';
import type { BackgroundTasks } from './background-tasks';

const tasks = new Map<string, (input: unknown) => Promise<void>>();

/** The service of a test's phone: `start` runs a task and fails as it does. */
export const backgroundTasks: BackgroundTasks & { start(name: string, input: unknown): Promise<void> } = {
  register(name, longestMs, run) {
    if (tasks.has(name)) throw new Error(`The task ${name} is registered already`);
    tasks.set(name, input => resultWithin(run(input), longestMs));
  },
  async start(name, input) {
    const run = tasks.get(name);
    if (!run) throw new Error(`No task ${name}`);
    await run(input);
  },
};
