import type { BackgroundTasks } from './background-tasks';

/** A browser starts nothing for a page that isn't open, and an open one receives by itself. */
export const backgroundTasks: BackgroundTasks = { register() {} };
