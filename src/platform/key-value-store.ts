import store from 'expo-sqlite/kv-store';

/**
 * Texts by key, of any length. Writes of several keys are one batch, yet not atomic: after a crash some of them may be there.
 * `multiGet` answers in the order asked, null for a missing key.
 */
export type KeyValueStore = {
  getItem(key: string): Promise<string | null>;
  setItem(key: string, value: string): Promise<void>;
  removeItem(key: string): Promise<void>;
  multiGet(keys: readonly string[]): Promise<[string, string | null][]>;
  multiSet(pairs: readonly (readonly [string, string])[]): Promise<void>;
  multiRemove(keys: readonly string[]): Promise<void>;
  getAllKeys(): Promise<string[]>;
};

export const keyValueStore: KeyValueStore = {
  getItem: key => store.getItem(key),
  setItem: (key, value) => store.setItem(key, value),
  removeItem: async key => {
    await store.removeItem(key);
  },
  multiGet: async keys => (keys.length ? await store.multiGet([...keys]) : []),
  multiSet: async pairs => {
    if (pairs.length) await store.multiSet(pairs.map(([key, value]) => [key, value]));
  },
  multiRemove: async keys => {
    if (keys.length) await store.multiRemove([...keys]);
  },
  getAllKeys: () => store.getAllKeys(),
};
