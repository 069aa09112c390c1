import { createListeners } from '@/basics/listeners';

const holds = new Set<symbol>();
const watchers = createListeners();
let ringing = false;

/** Keeps alerts and previews silent while the user records or plays media. Gives back the release, which tells nobody. */
export function suppressNativeAlerts(): () => void {
  const hold = Symbol('hold');
  holds.add(hold);
  watchers.notify();
  return () => {
    holds.delete(hold);
  };
}

export function nativeAlertsBlocked(): boolean {
  return holds.size > 0;
}

/** Calls `listener` whenever somebody begins to hold the gate. Gives back the function that ends it. */
export function watchNativeAlertGate(listener: () => void): () => void {
  return watchers.add(listener);
}

/** A call rings: no other sound starts meanwhile. */
export function isRinging(): boolean {
  return ringing;
}

export function markRinging(on: boolean): void {
  ringing = on;
}
