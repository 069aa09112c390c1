import { useRef, useSyncExternalStore } from 'react';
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
  return useSyncExternalStore(watch, read, read);
}
