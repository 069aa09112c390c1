import { createListeners } from '@/basics/listeners';
import type { Network, NetworkState } from './network-state';

let current: NetworkState = { connected: true, type: 'wifi' };
const listeners = createListeners<[NetworkState]>();

export const network: Network & { change(state: NetworkState): void } = {
  read: async () => current,
  watch: listener => listeners.add(listener),
  change(state) {
    current = state;
    listeners.notify(state);
  },
};
