import { createListeners } from '@/basics/listeners';
import { usePart } from '@/basics/use-part';
import type { GroupHub } from '../hub/group-hub';
import { attachGroupRuntime } from './group-runtime';

export type GroupRuntimeState = {
  /** Rises with every change of the groups. */
  readonly revision: number;
  readonly error: string;
  readonly hub?: GroupHub;
};

const OFF: GroupRuntimeState = { revision: 0, error: '' };

const listeners = createListeners();
let state = OFF;

/** Gives all screens the groups of the open profile, until the function is called that it gives back. */
export function provideGroups(): () => void {
  const detach = attachGroupRuntime(news => {
    change({ revision: state.revision + 1, ...news });
  });
  return () => {
    detach();
    change(OFF);
  };
}

function change(next: GroupRuntimeState): void {
  state = next;
  listeners.notify();
}

/** Calls `listener` after every change of the groups. */
export const watchGroups = listeners.add;

const source = { current: () => state, watch: watchGroups };

/**
 * The groups of the open profile. With `select` the screen is drawn again only when what that reads has changed:
 * `useGroups(({ hub }) => hub?.conversations.get(id)?.unread)`.
 */
export function useGroups(): GroupRuntimeState;
export function useGroups<Part>(select: (groups: GroupRuntimeState) => Part): Part;
export function useGroups(select: (groups: GroupRuntimeState) => unknown = groups => groups): unknown {
  return usePart(source, select);
}
