import { useSyncExternalStore } from 'react';
import { createListeners } from '@/basics/listeners';
import type { LocalContentMigrationState } from './migration-scheduler';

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
  return useSyncExternalStore(listeners.add, snapshot, snapshot);
}
