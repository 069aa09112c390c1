import { createListeners, type Listeners } from '@/basics/listeners';
import type { KeyValueStore } from './key-value-store';

type Writes = Pick<KeyValueStore, 'setItem' | 'removeItem' | 'multiSet' | 'multiRemove' | 'write' | 'watch'>;

export type KeyListeners = Listeners<[keys: readonly string[]]>;

/** Every way to change a store, made of the one that its device has. `listeners` may hear of other changes too. */
export function allWrites(writeToDevice: KeyValueStore['write'], listeners: KeyListeners = createListeners()): Writes {
  const write: KeyValueStore['write'] = (changes, condition) => {
    if (!changes.length) return Promise.resolve(true);
    const done = writeToDevice(changes, condition);
    return listeners.size ? done.finally(() => listeners.notify(changes.map(([key]) => key))) : done;
  };
  const change = async (changes: Parameters<typeof write>[0]) => {
    await write(changes);
  };
  return {
    setItem: (key, value) => change([[key, value]]),
    removeItem: key => change([[key, null]]),
    multiSet: change,
    multiRemove: keys => change(keys.map(key => [key, null])),
    write,
    watch: listener => listeners.add(listener),
  };
}
