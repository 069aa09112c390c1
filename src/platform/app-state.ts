import { AppState as system } from 'react-native';

/** "active" in front, "background" out of sight, "inactive" on the way between the two. */
export type AppStateName = 'active' | 'inactive' | 'background';

export type AppState = {
  readonly current: AppStateName;
  /** Called after each change with the new state. Gives back the function that ends it. */
  watch(listener: (state: AppStateName) => void): () => void;
};

const named = (state: string | null): AppStateName =>
  state === 'active' || state === 'inactive' ? state : 'background';

export const appState: AppState = {
  get current() {
    return named(system.currentState);
  },
  watch(listener) {
    const subscription = system.addEventListener('change', state => listener(named(state)));
    return () => subscription.remove();
  },
};
