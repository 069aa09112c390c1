import { createStore, delMany, getMany, keys, setMany } from 'idb-keyval';
import { stored } from './full-disk';
import type { KeyValueStore } from './key-value-store';

// IndexedDB, since localStorage ends at 5 MB in all.
const database = createStore('rivu-store', 'values');

const read = async (wanted: readonly string[]) => {
  const values = wanted.length ? await getMany<unknown>([...wanted], database) : [];
  return values.map(value => (typeof value === 'string' ? value : null));
};

export const keyValueStore: KeyValueStore = {
  getItem: async key => (await read([key]))[0] ?? null,
  setItem: (key, value) => stored(setMany([[key, value]], database)),
  removeItem: key => delMany([key], database),
  multiGet: async wanted => {
    const values = await read(wanted);
    return wanted.map((key, index) => [key, values[index] ?? null]);
  },
  multiSet: async pairs => {
    const entries = pairs.map(([key, value]): [string, string] => [key, value]);
    if (entries.length) await stored(setMany(entries, database));
  },
  multiRemove: async gone => {
    if (gone.length) await delMany([...gone], database);
  },
  getAllKeys: () => keys<string>(database),
};
