import { createStore, getMany, keys, promisifyRequest } from 'idb-keyval';
import { stored } from './full-disk';
import type { KeyValueStore } from './key-value-store';
import { allWrites } from './key-value-writes';

// IndexedDB, since localStorage ends at 5 MB in all.
const database = createStore('rivu-store', 'values');

const rangeOf = (prefix: string) => IDBKeyRange.bound(prefix, `${prefix}\uffff`);

const read = async (wanted: readonly string[]) => {
  const values = wanted.length ? await getMany<unknown>([...wanted], database) : [];
  return values.map(value => (typeof value === 'string' ? value : null));
};

export const keyValueStore: KeyValueStore = {
  getItem: async key => (await read([key]))[0] ?? null,
  multiGet: async wanted => {
    const values = await read(wanted);
    return wanted.map((key, index) => [key, values[index] ?? null]);
  },
  getAllKeys: () => keys<string>(database),
  getKeys: prefix =>
    database('readonly', async values => (await promisifyRequest(values.getAllKeys(rangeOf(prefix)))) as string[]),
  ...allWrites((changes, condition) =>
    stored(
      database('readwrite', async values => {
        // Asked for before the changes and held against the condition behind them: so it takes no time of its own.
        const before = condition && promisifyRequest<unknown>(values.get(condition[0]));
        for (const [key, text] of changes) {
          if (text === null) values.delete(key);
          else values.put(text, key);
        }
        if (condition && ((await before) ?? null) !== condition[1]) {
          values.transaction.abort();
          return false;
        }
        await promisifyRequest(values.transaction);
        return true;
      }),
    ),
  ),
};
