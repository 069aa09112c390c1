import { useLayoutEffect, useRef, useState, useSyncExternalStore } from 'react';
import { createListeners } from './listeners';
import { hasSameMembers } from './same-members';

/** A record that is replaced with every change. */
export type WatchedRecord<State> = {
  current(): State;
  /** Calls `listener` after every change. Gives back the function that ends it. */
  watch(listener: () => void): () => void;
};

/** What `select` reads: one value, or several in a record. The component is drawn again only when that has changed. */
export function usePart<State, Part>({ current, watch }: WatchedRecord<State>, select: (state: State) => Part): Part {
  const last = useRef<unknown>(undefined);
  const read = () => {
    const part = select(current());
    if (!hasSameMembers(last.current, part)) last.current = part;
    return last.current as Part;
  };
  return useSyncExternalStore(watch, read);
}

/** A record to be watched: `notify` tells that another one was put in its place. */
export type KeptRecord<State> = WatchedRecord<State> & { put(next: State): void; notify(): void };

export function createKeptRecord<State>(first: State): KeptRecord<State> {
  const listeners = createListeners();
  let state = first;
  return {
    current: () => state,
    watch: listeners.add,
    put(next) {
      state = next;
    },
    notify: listeners.notify,
  };
}

/** Hands the newest `state` to those who read a part of it with `usePart`, without drawing what lies between. */
export function useWatched<State>(state: State): WatchedRecord<State> {
  const [record] = useState(() => createKeptRecord(state));
  // Whoever is drawn with this component reads it at once.
  record.put(state);
  // biome-ignore lint/correctness/useExhaustiveDependencies: told once it is drawn
  useLayoutEffect(record.notify, [record, state]);
  return record;
}
