import type { KeyValueStore } from './key-value-store';

/**
 * A store for tests. `beforeWrite` sees every single key before it is written or removed (a removal has a null value);
 * what it throws fails the call there, with the keys before it already in place, as a killed process leaves them.
 */
export function createMemoryStore(
  entries: Map<string, string> = new Map(),
): KeyValueStore & { entries: Map<string, string>; beforeWrite?: (key: string, value: string | null) => void } {
  const write = (key: string, value: string | null) => {
    store.beforeWrite?.(key, value);
    if (value === null) entries.delete(key);
    else entries.set(key, value);
  };
  const store: ReturnType<typeof createMemoryStore> = {
    entries,
    getItem: async key => entries.get(key) ?? null,
    setItem: async (key, value) => write(key, value),
    removeItem: async key => write(key, null),
    multiGet: async keys => keys.map(key => [key, entries.get(key) ?? null]),
    multiSet: async pairs => {
      for (const [key, value] of pairs) write(key, value);
    },
    multiRemove: async keys => {
      for (const key of keys) write(key, null);
    },
    getAllKeys: async () => [...entries.keys()],
  };
  return store;
}

export const keyValueStore = createMemoryStore();
