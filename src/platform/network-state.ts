import { addNetworkStateListener, getNetworkStateAsync, type NetworkState as Reported } from 'expo-network';

/** `type` names the kind of connection ("wifi", "cellular", "none", …), as far as the system tells it. */
export type NetworkState = { connected: boolean; type: string };

export type Network = {
  read(): Promise<NetworkState>;
  /** Called with each report of the system, which may repeat itself. */
  watch(listener: (state: NetworkState) => void): () => void;
};

const named = ({ isConnected, type }: Reported): NetworkState => ({
  connected: isConnected ?? true,
  type: (type ?? 'unknown').toLowerCase(),
});

export const network: Network = {
  read: async () => named(await getNetworkStateAsync()),
  watch(listener) {
    const subscription = addNetworkStateListener(state => listener(named(state)));
    return () => subscription.remove();
  },
};
