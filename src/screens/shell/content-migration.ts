import { useSyncExternalStore } from 'react';
import { createListeners } from '@/basics/listeners';

/** How far the move of a profile's content into its present layout has come. */
export type LocalContentMigrationState = {
  owner: string;
  state: 'waiting' | 'running' | 'paused' | 'error' | 'done';
  movedRecords: number;
  movedBytes: number;
  /** A Russian text, while `state` is "error". */
  error?: string | undefined;
};

const listeners = createListeners();
let held: { state: LocalContentMigrationState; retry: () => void } | undefined;

export function publishLocalContentMigration(state: LocalContentMigrationState, retry: () => void): void {
  held = { state, retry };
  listeners.notify();
}

export function clearLocalContentMigration(owner: string): void {
  if (held?.state.owner !== owner) return;
  held = undefined;
  listeners.notify();
}

/** Begins anew, after an error. */
export function retryLocalContentMigration(): void {
  held?.retry();
}

const snapshot = () => held?.state;

/** How the move of the open profile's content is going. */
export function useLocalContentMigrationState(): LocalContentMigrationState | undefined {
  return useSyncExternalStore(listeners.add, snapshot);
}
