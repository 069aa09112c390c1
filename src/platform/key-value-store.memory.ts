import type { KeyValueStore } from './key-value-store';
import { allWrites } from './key-value-writes';

/**
 * A store for tests. `beforeWrite` sees every single key before it is written or removed (a removal has a null value);
 * what it throws fails the call there, with the keys before it already in place: a killed process can't leave worse.
 */
export function createMemoryStore(
  entries: Map<string, string> = new Map(),
): KeyValueStore & { entries: Map<string, string>; beforeWrite?: (key: string, value: string | null) => void } {
  const store: ReturnType<typeof createMemoryStore> = {
    entries,
    getItem: async key => entries.get(key) ?? null,
    multiGet: async keys => keys.map(key => [key, entries.get(key) ?? null]),
    getAllKeys: async () => [...entries.keys()],
    getKeys: async prefix => [...entries.keys()].filter(key => key.startsWith(prefix)),
    flush: async () => {},
    ...allWrites(async (changes, condition) => {
      if (condition && (entries.get(condition[0]) ?? null) !== condition[1]) return false;
      for (const [key, text] of changes) {
        store.beforeWrite?.(key, text);
        if (text === null) entries.delete(key);
        else entries.set(key, text);
      }
      return true;
    }),
  };
  return store;
}

export const keyValueStore = createMemoryStore();
