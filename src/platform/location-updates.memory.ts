import type { LocationUpdates } from './location-updates';

const tasks = new Map<string, () => Promise<void>>();

/** A test's phone, which may have updates left over in `started`. */
export const locationUpdates: LocationUpdates & { started: Set<string>; deliver(task: string): Promise<void> } = {
  started: new Set(),
  define: (task, delivered) => void tasks.set(task, delivered),
  stop: async task => void locationUpdates.started.delete(task),
  deliver: async task => tasks.get(task)?.(),
};
