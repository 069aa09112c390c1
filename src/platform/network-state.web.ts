import type { Network, NetworkState } from './network-state';

type Connection = EventTarget & { type?: string };

const connection = () => (navigator as Navigator & { connection?: Connection }).connection;

const now = (): NetworkState => ({
  connected: navigator.onLine,
  type: navigator.onLine ? (connection()?.type ?? 'unknown') : 'none',
});

export const network: Network = {
  read: async () => now(),
  watch(listener) {
    const report = () => listener(now());
    const source = connection();
    window.addEventListener('online', report);
    window.addEventListener('offline', report);
    source?.addEventListener('change', report);
    return () => {
      window.removeEventListener('online', report);
      window.removeEventListener('offline', report);
      source?.removeEventListener('change', report);
    };
  },
};
