import { network } from '@/platform/network-state';

/** Calls `goOn` whenever the device has a network again. Gives the function that ends it. */
export function watchNetworkReturn(goOn: () => void): () => void {
  // Nobody says how it was before the first report.
  let isLost = true;
  return network.watch(({ connected }) => {
    const isBack = connected && isLost;
    isLost = !connected;
    if (isBack) goOn();
  });
}

/** What was to be tried again later may be tried at once; what waits for the user still does. */
export function endPauses(pauses: Map<string, number>): void {
  for (const [id, until] of pauses) if (Number.isFinite(until)) pauses.delete(id);
}
