import { createStore, getMany, keys, promisifyRequest } from 'idb-keyval';
import { createListeners } from '@/basics/listeners';
import { stored } from './full-disk';
import type { KeyValueStore } from './key-value-store';
import { allWrites, type KeyListeners } from './key-value-writes';

// IndexedDB, since localStorage ends at 5 MB in all.
const database = createStore('rivu-store', 'values');

// A tab that takes the profile over hears of what the one before it still writes.
const listeners: KeyListeners = createListeners();
const tabs = new BroadcastChannel('rivu-store');
tabs.onmessage = ({ data }) => listeners.notify(data);

const rangeOf = (prefix: string) => IDBKeyRange.bound(prefix, `${prefix}\uffff`);

const textOf = (value: unknown) => (typeof value === 'string' ? value : null);

const read = async (wanted: readonly string[]) => {
  const values = wanted.length ? await getMany<unknown>([...wanted], database) : [];
  return values.map(textOf);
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
  ...allWrites((changes, condition) => {
    const written = database('readwrite', async values => {
      // Asked for before the changes and held against the condition behind them: so it takes no time of its own.
      const before = condition && promisifyRequest<unknown>(values.get(condition[0]));
      for (const [key, text] of changes) {
        if (text === null) values.delete(key);
        else values.put(text, key);
      }
      if (condition && textOf(await before) !== condition[1]) {
        values.transaction.abort();
        return false;
      }
      await promisifyRequest(values.transaction);
      return true;
    });
    return stored(written).finally(() => tabs.postMessage(changes.map(([key]) => key)));
  }, listeners),
};
