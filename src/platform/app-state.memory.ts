import { createListeners } from '@/basics/listeners';
import type { AppState, AppStateName } from './app-state';

/** An app state that a test moves with `change`. */
export function createMemoryAppState(): AppState & { change(state: AppStateName): void } {
  let current: AppStateName = 'active';
  const listeners = createListeners<[AppStateName]>();
  return {
    get current() {
      return current;
    },
    watch: listener => listeners.add(listener),
    change(state) {
      if (state === current) return;
      current = state;
      listeners.notify(state);
    },
  };
}

export const appState = createMemoryAppState();
