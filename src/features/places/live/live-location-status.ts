import { createKeptRecord, usePart } from '@/basics/use-part';

/** What becomes of the own position while it is shared. `error` is Russian. */
export type LiveLocationStatus =
  | { readonly state: 'idle' | 'tracking' }
  | { readonly state: 'paused'; readonly reason: 'background' | 'permission' }
  | { readonly state: 'error'; readonly reason: 'position' | 'network'; readonly error: string };

const status = createKeptRecord<LiveLocationStatus>({ state: 'idle' });

export function publishLiveLocationStatus(next: LiveLocationStatus): void {
  status.put(next);
  status.notify();
}

export const useLiveLocationStatus = (): LiveLocationStatus => usePart(status, current => current);
