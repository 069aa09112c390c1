import type { AppState } from './app-state';

// A page that can be seen is in front, even while another window has the focus: two people may sit side by side.
const now = () => (document.visibilityState === 'visible' ? 'active' : 'background');

export const appState: AppState = {
  get current() {
    return now();
  },
  watch(listener) {
    const report = () => listener(now());
    document.addEventListener('visibilitychange', report);
    return () => document.removeEventListener('visibilitychange', report);
  },
};
