import { useEffect, useSyncExternalStore } from 'react';
import { createListeners } from '@/basics/listeners';
import { createSerialQueue } from '@/basics/serial-queue';
import { createSingleFlight } from '@/basics/single-flight';
import { keyValueStore } from '@/platform/key-value-store';

/** A look that is chosen for the whole device, whoever is signed in. */
export type StylePreference<Choice extends string> = {
  get(): Choice;
  /** Calls `listener` after each change. Gives back the function that ends it. */
  watch(listener: () => void): () => void;
  /** Reads what is stored, unless that has been done. Never fails: what can't be read is read with the next call. */
  load(): Promise<Choice>;
  /** Reads it in any case: another tab may have stored something since. */
  reload(): Promise<Choice>;
  /** Fails when the choice can't be stored, and then nothing changes. */
  save(choice: Choice): Promise<void>;
};

/** `validate` makes a choice of whatever is stored, also of nothing. */
export function deviceStylePreference<Choice extends string>(
  key: string,
  validate: (stored: unknown) => Choice,
): StylePreference<Choice> {
  const listeners = createListeners();
  const writes = createSerialQueue();
  const reads = createSingleFlight<Choice>();
  let current = validate(undefined);
  let isLoaded = false;
  let saves = 0;

  const publish = (value: unknown) => {
    const next = validate(value);
    if (next === current) return;
    current = next;
    listeners.notify();
  };
  const read = async () => {
    const savesBefore = saves;
    try {
      const stored = await keyValueStore.getItem(key);
      isLoaded = true;
      // A choice made meanwhile is newer, even if it can't be stored.
      if (saves === savesBefore) publish(stored);
    } catch {
      // The current look stays.
    }
    return current;
  };
  const reload = () => reads(key, read);
  return {
    get: () => current,
    watch: listeners.add,
    load: async () => (isLoaded ? current : reload()),
    reload,
    save(choice) {
      const chosen = validate(choice);
      saves++;
      return writes.run(key, async () => {
        await keyValueStore.setItem(key, chosen);
        publish(chosen);
      });
    },
  };
}

/** The choice of now; the first who draws with it has it read. */
export function useDeviceStyle<Choice extends string>({ get, watch, load }: StylePreference<Choice>): Choice {
  useEffect(() => void load(), [load]);
  return useSyncExternalStore(watch, get);
}
