import { type NetworkState, network } from '@/platform/network-state';

/** Finds the changes after which a call must look for a new path: another kind of network, or one that has returned. */
export class CallNetworkChange {
  private type: string | undefined;
  private isLost = false;

  observe({ connected, type }: NetworkState): boolean {
    if (!connected) {
      this.isLost = true;
      return false;
    }
    const isChange = this.isLost || (this.type !== undefined && this.type !== type);
    this.isLost = false;
    this.type = type;
    return isChange;
  }
}

/** Calls `changed` after each such change, until the function given back is called. */
export function watchCallNetwork(changed: () => void): () => void {
  const detector = new CallNetworkChange();
  let isFirst = true;
  let unwatch: () => void;
  try {
    unwatch = network.watch(state => {
      isFirst = false;
      if (detector.observe(state)) changed();
    });
  } catch {
    // A call that can't know of changes is better than none.
    return () => {};
  }
  network.read().then(
    state => {
      if (isFirst) detector.observe(state);
    },
    () => {},
  );
  return unwatch;
}
